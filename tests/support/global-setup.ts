/*
 * Setup ends only after `buildIfStale` has; its failure fails setup.
 */
import { buildIfStale } from '../../scripts/build.mjs'

export async function setup(): Promise<void> {
  await buildIfStale()
}
