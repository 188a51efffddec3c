/** The user sees what happens, one line a step; how it happens goes to a log. */
import { mkdtempSync, openSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const SHOWN_LINES = 12

/** @type {{ path: string, descriptor: number } | undefined} */
let log

function openLog() {
  if (log) return log
  const path = join(mkdtempSync(join(tmpdir(), 'tervik-setup-')), 'setup.log')
  log = { path, descriptor: openSync(path, 'a') }
  return log
}

export const logFile = () => openLog().descriptor

/** @param {string} text */
export const say = (text) => console.log(text)

/**
 * Shows the log's last lines: those up to the first that `failure` matches, if one does.
 * @param {RegExp} [failure]
 */
export function showLogEnd(failure) {
  const { path } = openLog()
  const lines = readFileSync(path, 'utf8').trimEnd().split('\n')
  const end = lines.findIndex((line) => failure?.test(line)) + 1 || lines.length
  for (const line of lines.slice(0, end).slice(-SHOWN_LINES)) say(`    ${line}`)
}

/** @typedef {{ title: string, takes: string, run: () => Promise<unknown> }} Step */

/**
 * Runs one stage after the other, and the steps of a stage side by side.
 * @param {(Step | false)[][]} plan
 */
export async function runSteps(plan) {
  const stages = plan.map((stage) => stage.filter((step) => step !== false))
  const steps = stages.flat()
  if (steps.length > 0) say(`Setting Tervik up. The details go to ${openLog().path}`)
  for (const stage of stages) {
    for (const step of stage) say(`[${steps.indexOf(step) + 1}/${steps.length}] ${step.title}, ${step.takes}`)
    await Promise.all(stage.map((step) => step.run()))
  }
}
