import type { EnvironmentObject } from './protocol'

/** Also under a first class such as "standardGeneric". */
export const isFunction = (object: Pick<EnvironmentObject, 'class' | 'isFunction'>) =>
  object.class === 'function' || object.isFunction === true
