/** What a curated source is, and the pieces its templates are written with. */
import { rStrings, tallCall } from '@/core/r/calls'
import { rName, rStr } from '@/core/r/code'
import type { Keys } from '@/core/secrets'

export const CATEGORIES = [
  'External Platforms',
  'Census & Demographics',
  'Environmental & Climate',
  'Economic & Financial',
  'Geospatial',
  'Open Data Portals',
] as const

export type ParamValues = Readonly<Record<string, string>>

export type DataSourceParam = {
  id: string
  label: string
  type: 'select' | 'text' | 'number'
  /** An empty option stands for no restriction. */
  options?: readonly string[]
  default: string
  placeholder?: string
  /** Only marks the label. */
  required?: boolean
}

export type DataSourceDataset = {
  id: string
  label: string
  description: string
  params: readonly DataSourceParam[]
  buildCode(params: ParamValues, varName: string, keys: Keys): string
  /** Where the variable is a list: the R code that leads from it to the table. */
  tablePart(params: ParamValues): string | undefined
}

export type DynamicType = 'kaggle' | 'fred' | 'socrata' | 'ckan'

export type DataSource = {
  id: string
  label: string
  category: (typeof CATEGORIES)[number]
  description: string
  rPackage: string
  /** The id of the user's key that it needs. */
  requiresKey?: string
  datasets: readonly DataSourceDataset[]
  /** Given for a live catalogue, whose datasets are searched on the web. */
  dynamicType?: DynamicType
  /** The host of a Socrata portal. */
  dynamicDomain?: string
}

/** A field's value, or its default when it is empty. */
export type Value = (id: string) => string
type Lines = readonly (string | false | undefined)[]

type Template = Omit<DataSourceDataset, 'buildCode' | 'tablePart'> & {
  /** The call that gives the data. */
  call(value: Value): string
  tablePart?(value: Value): string
}

type Package = { name: string; key?: { id: string; line(literal: string): string } }

export const joinLines = (lines: Lines) => lines.filter((line) => typeof line === 'string').join('\n')

/** A dataset whose script loads `rPackage`, hands it the user's key and assigns the template's call. */
export function dataset(rPackage: Package, { call, tablePart, ...form }: Template): DataSourceDataset {
  const valuesOf = (params: ParamValues) => (id: string) =>
    params[id] || (form.params.find((param) => param.id === id)?.default ?? '')
  return {
    ...form,
    tablePart: (params) => tablePart?.(valuesOf(params)),
    buildCode(params, varName, keys) {
      const key = rPackage.key && keys[rPackage.key.id]
      return joinLines([
        `library(${rPackage.name})`,
        !!key && rPackage.key?.line(rStr(key)),
        `${rName(varName)} <- ${call(valuesOf(params))}`,
      ])
    },
  }
}

/** Named arguments as R code; those without any are left out. */
type Arguments = Record<string, string | undefined>

const pairs = (args: Arguments) => Object.entries(args).flatMap(([name, code]) => (code ? `${name} = ${code}` : []))

export const shortCall = (fn: string, args: Arguments) => `${fn}(${pairs(args).join(', ')})`
export const longCall = (fn: string, args: Arguments) => tallCall(fn, ...pairs(args))

export const optionalStr = (text: string | undefined) => text && rStr(text)

/** Bare only if it is a number, so that no field can become code. */
export const rNumber = (text: string) => (/^-?\d+(\.\d+)?$/.test(text) ? text : rStr(text))

/** A comma-separated field as a character vector. */
export function rList(text: string): string {
  const pieces = text.split(',').map((piece) => piece.trim())
  return rStrings(pieces.filter(Boolean))
}

export function select(id: string, label: string, options: readonly string[], initial: string): DataSourceParam {
  return { id, label, type: 'select', options, default: initial }
}

export function text(id: string, label: string, initial: string, placeholder = initial): DataSourceParam {
  return { id, label, type: 'text', default: initial, placeholder }
}

export const required = (param: DataSourceParam): DataSourceParam => ({ ...param, required: true })
