/** What the query form does to filters. Nothing given is changed. */
import {
  type ConnectorFilter,
  type ConnectorQuery,
  defaultOpFor,
  type FieldKind,
  type FilterOp,
  fieldKind,
  type ResourceField,
} from './query'

export type OpsFor = (kind: FieldKind) => FilterOp[]

/**
 * The operand is emptied along with the change, since a text meant for one operator may make no
 * sense to the next, as with a list against a range.
 */
export const withOp = (filter: ConnectorFilter, op: FilterOp): ConnectorFilter => ({
  ...filter,
  op,
  value: '',
  value2: '',
  values: [],
})

export function newFilter({ id, type }: ResourceField, opsFor: OpsFor): ConnectorFilter {
  const kind = fieldKind(type)
  return { id: crypto.randomUUID(), field: id, type, kind, op: defaultOpFor(kind, opsFor), value: '', values: [] }
}

export function withField(filter: ConnectorFilter, { id, type }: ResourceField, opsFor: OpsFor): ConnectorFilter {
  const kind = fieldKind(type)
  // Going from one text column to another keeps `contains` if it is still on offer; going to a
  // numeric column takes that kind's default. The operand is cleared in both cases.
  const keepsOp = kind === filter.kind && opsFor(kind).includes(filter.op)
  return withOp({ ...filter, field: id, type, kind }, keepsOp ? filter.op : defaultOpFor(kind, opsFor))
}

const LAT_FIELD = /^(lat|latitude)$/i
const LNG_FIELD = /^(lng|lon|long|longitude)$/i

export type PointFields = { lat: string; lng: string }

export function pointFields(fields: ResourceField[]): PointFields | undefined {
  // The name must match in full and the column must be numeric: "Latitude" counts, "plate" or a
  // text column "lat" doesn't.
  const find = (name: RegExp) => fields.find(({ id, type }) => name.test(id) && fieldKind(type) === 'numeric')?.id
  const [lat, lng] = [find(LAT_FIELD), find(LNG_FIELD)]
  return lat && lng ? { lat, lng } : undefined
}

function withCoordinate(filters: ConnectorFilter[], field: string, coordinate: number): ConnectorFilter[] {
  const index = filters.findIndex((filter) => filter.field === field)
  const id = filters[index]?.id ?? crypto.randomUUID()
  // Five decimals at most; the trip through `Number` drops trailing zeros, so 12.5 gives "12.5"
  // and not "12.50000".
  const value = String(Number(coordinate.toFixed(5)))
  const filter: ConnectorFilter = { id, field, kind: 'numeric', op: 'eq', value, value2: '', values: [] }
  // The first filter on the field is replaced in its place under its old id, whatever its operator
  // was. Further filters on that field stay as they are.
  return index < 0 ? [...filters, filter] : filters.with(index, filter)
}

/**
 * The point comes with the longitude first. The inner call sets the latitude, and the outer one
 * works on its result.
 */
export function withPoint(query: ConnectorQuery, fields: PointFields, [lng, lat]: [number, number]): ConnectorQuery {
  return { ...query, filters: withCoordinate(withCoordinate(query.filters, fields.lat, lat), fields.lng, lng) }
}
