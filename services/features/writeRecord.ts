import { randomUUID } from 'node:crypto'
import { domainOf } from '../../rules/fields/codeName'
import isAllowed from '../../rules/fields/isAllowed'
import type { LayerEntry, TypeEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Statement } from '../database/Database'
import type { Field } from '../database/Table'
import type { GeometryJson } from '../geometry/json'
import { kindOf, toGeoJson } from '../geometry/json'
import type { GivenShape } from '../geometry/placeShapes'
import type { Reference } from '../geometry/references'
import ServiceFault from '../ServiceFault'

export interface FeatureJson {
  attributes?: Record<string, unknown>
  geometry?: (GeometryJson & { spatialReference?: object }) | null
}

export interface Edit {
  layer: LayerEntry
  feature: FeatureJson
  /** The system of the feature's geometry. */
  reference: Reference
  user: string | null
  time: Date
  /** What stood there once may stand there again, whatever is allowed by now. */
  former: State[]
}

/** What a record held at some time in those fields that may not hold everything. */
export type State = Record<string, unknown>

/** What is written into a record, by column; a shape that isn't made ready yet can't be stored. */
export type Cells = Record<string, unknown> & {
  shape?: GivenShape | string | null
  /** No column has this name. Nothing is written once the record bears another stamp; `state` is what it held. */
  ''?: { stamp?: string; state?: State }
}

/**
 * What a new record holds; it keeps the global id that it comes with. One that was there `before` keeps its object id,
 * and who made it when.
 */
export function newCells(edit: Edit, globalId: string, before: Cells): Cells {
  const { layer, user, time } = edit
  const cells = cellsOf(edit)
  const { creatorField, creationDateField } = layer.tracking ?? {}
  if (creatorField) cells[creatorField] = user
  if (creationDateField) cells[creationDateField] = plainTime(time)
  const idField = globalIdField(layer)
  if (idField) cells[idField.name] = globalId || randomUUID()
  return { ...cells, ...before }
}

/** What changes of a record that holds `stored`. */
export function changedCells(edit: Edit, stored: State): Cells {
  const cells = cellsOf(edit, stored)
  if (!Object.keys(cells).length) throw new ServiceFault(400, 'There are no changes to save.')
  return cells
}

/** The statement that adds records; it answers the ids of each, in their order. */
export function insertion(layer: LayerEntry, records: Cells[]): Statement {
  const [columns, values] = columnsOf(layer, records)
  const table = quote(layer.table!)
  return {
    text: `INSERT INTO ${table} ("OBJECTID", ${columns})
      SELECT coalesce("OBJECTID", nextval((SELECT pg_get_serial_sequence($2::text, 'OBJECTID')))), ${values}
      FROM json_populate_recordset(NULL::${table}, $1::text::json) RETURNING ${idsOf(layer)}`,
    parameters: [JSON.stringify(records), table],
    required: records.length,
  }
}

/** The statement that changes what is given of each record, and leaves the rest. */
export function change(layer: LayerEntry, records: Cells[]): Statement {
  const [columns, values] = columnsOf(layer, records)
  const text = `UPDATE ${quote(layer.table!)} AS record
      SET (${columns}) = (SELECT ${values} FROM jsonb_populate_record(record, list.value))
      FROM ${given} RETURNING ${idsOf(layer)}`
  const isOdd = records.some((cells) => cells['']?.state)
  return writing(layer, text, records, isOdd)
}

export function deletion(layer: LayerEntry, records: Cells[]): Statement {
  const text = `DELETE FROM ${quote(layer.table!)} AS record USING ${given} RETURNING ${idsOf(layer)}`
  return writing(layer, text, records, true)
}

/** The records that are meant, as long as they are as whoever sent this has seen them. */
const given = `jsonb_array_elements($1::text::jsonb) AS list
      WHERE "OBJECTID" = (list.value ->> 'OBJECTID')::int
        AND record.xmin::text = coalesce(list.value -> '' ->> 'stamp', record.xmin::text)`

/** So many records are remembered, for a few megabytes. */
const mostFormer = 100_000

/** With `isNoted`, those that have a global id can be again what they were, under the same ids and their maker's name. */
function writing(layer: LayerEntry, text: string, records: Cells[], isNoted: boolean): Statement {
  const parameters = [JSON.stringify(records)]
  const required = records.length
  if (!isNoted || !globalIdField(layer)) return { text, parameters, required }
  const { creatorField, creationDateField } = layer.tracking ?? {}
  const created = [creatorField, creationDateField]
    .flatMap((name) => (name ? `'${name}', record.${quote(name)}` : []))
    .join(', ')
  return {
    text: `WITH written AS (${text}, list.value -> '' -> 'state' AS state, jsonb_build_object(${created}) AS created),
      forgotten AS (DELETE FROM former_records WHERE number IN (SELECT number FROM former_records
        WHERE number <= (SELECT max(number) FROM former_records) - ${mostFormer} FOR UPDATE SKIP LOCKED)),
      noted AS (INSERT INTO former_records (layer, global_id, object_id, state, created)
        SELECT $2::text, global_id::uuid, id, state, created FROM written)
      SELECT id, global_id FROM written`,
    parameters: [...parameters, layer.table],
    required,
  }
}

/** A table is never made anew from its source once a record was edited, or got a photograph. */
export function markEdited({ table }: LayerEntry): Statement {
  return { text: 'UPDATE prepared SET edited = true WHERE name = $1 AND NOT edited', parameters: [table] }
}

export function globalIdField({ fields = [] }: LayerEntry): Field | undefined {
  return fields.find(({ type }) => type === 'corvaneFieldTypeGlobalID')
}

function idsOf(layer: LayerEntry): string {
  const field = globalIdField(layer)
  return `"OBJECTID" AS id${field ? `, '{' || upper(${quote(field.name)}::text) || '}' AS global_id` : ''}`
}

/** As the tables keep it. */
function plainTime(time: Date): string {
  return time.toISOString().replace(/^\+0*/, '').slice(0, -1)
}

/** With what is written into them. The key alone says which record it is. */
function columnsOf({ fields = [] }: LayerEntry, records: Cells[]): [columns: string, values: string] {
  const names = new Set(records.flatMap((cells) => Object.keys(cells)))
  for (const name of ['OBJECTID', '']) names.delete(name)
  const columns = [...names].map(quote)
  const places = names.has('shape') ? fields.filter(({ axis }) => axis) : []
  return [
    [...columns, ...places.map(({ name }) => quote(name))].join(', '),
    [...columns, ...places.map(degreesIn)].join(', '),
  ]
}

/** What stands there stays to the letter as long as it tells the place. */
function degreesIn({ name, axis }: Field): string {
  const [column, degrees] = [quote(name), `ST_${axis}(ST_Transform(shape, 4326))`]
  return `CASE WHEN ${column} IS NULL OR abs(${column} - ${degrees}) > 1e-7
    THEN round(${degrees}::numeric, 7) ELSE ${column} END`
}

/** Those that may not hold everything. */
export function limitedFields({ fields = [], types = [], typeIdField }: LayerEntry): Field[] {
  const isLimited = ({ name, domain }: Field) =>
    domain || name === typeIdField || types.some(({ domains }) => domains[name])
  return fields.filter((field) => field.type !== 'corvaneFieldTypeDate' && isLimited(field))
}

/** Whether a record holds what its kind forbids: by an earlier version, or by another program. */
export function isOdd(layer: LayerEntry, state: State): boolean {
  const kind = typeIn(layer, state[layer.typeIdField ?? ''])
  return limitedFields(layer).some(
    (field) => state[field.name] !== null && !isAllowed(state[field.name], domainOf(field, kind)),
  )
}

function typeIn({ types }: LayerEntry, typeId: unknown): TypeEntry | undefined {
  return types?.find(({ id }) => String(id) === String(typeId))
}

function cellsOf({ layer, feature, reference, user, time, former }: Edit, stored?: State): Cells {
  const cells: Cells = {}
  const given = new Map(
    Object.entries(feature.attributes ?? {}).map(([name, value]) => [name.toUpperCase(), value]),
  )
  const { typeIdField = '' } = layer
  const typeId = given.get(typeIdField.toUpperCase()) ?? stored?.[typeIdField]
  const kind = typeIn(layer, typeId)
  const isSame = (one: unknown, other: unknown) => String(one) === String(other)
  const isOtherKind = !!stored && !isSame(typeId, stored[typeIdField])
  for (const field of layer.fields ?? []) {
    const name = field.name.toUpperCase()
    let value = given.get(name)
    given.delete(name)
    if (field.editable === false || field.axis) continue
    if (value === undefined && !stored) value = field.defaultValue ?? null
    const domain = domainOf(field, kind)
    const left = stored?.[field.name] ?? null
    // What becomes another kind is looked at as a whole.
    if (value === undefined && isOtherKind && left !== null) check(field, domain, left)
    if (value === undefined) continue
    const hasStood = () =>
      former.some((state) => isSame(state[typeIdField], typeId) && isSame(state[field.name], value))
    cells[field.name] = check(field, isAllowed(value, domain) || !hasStood() ? domain : null, value)
  }
  const [unknown] = given.keys()
  if (unknown) throw new ServiceFault(400, `The layer has no field "${unknown}".`)
  if (layer.geometryType && feature.geometry) cells.shape = shapeOf(layer, feature.geometry, reference)
  if (layer.tracking && (!stored || Object.keys(cells).length)) {
    cells[layer.tracking.editorField] = user
    cells[layer.tracking.editDateField] = plainTime(time)
  }
  return cells
}

/** Metres, for whoever has drawn many times round the world. */
const farthest = 1e9

function shapeOf(
  { geometryType }: LayerEntry,
  geometry: GeometryJson,
  { srid, webMercator }: Reference,
): GivenShape | string {
  if (kindOf(geometry) !== geometryType) {
    throw new ServiceFault(400, `The layer can't store geometries of the type "${kindOf(geometry)}".`)
  }
  const shape = toGeoJson(geometry)
  if (!(shape.coordinates as unknown[]).length) throw new ServiceFault(400, 'The geometry is empty.')
  // Other systems find out by themselves. A single such record would spoil the extent of its layer.
  const isFar = (metres: number) => Math.abs(metres) > farthest
  if (webMercator && (shape.coordinates as number[][]).flat(3).some(isFar))
    throw new ServiceFault(400, 'The geometry is outside the valid range of coordinates.')
  const text = JSON.stringify(shape)
  return webMercator && geometryType !== 'corvaneGeometryPolygon' ? text : { text, srid }
}

const wholeNumbers: Partial<Record<Field['type'], number>> = {
  corvaneFieldTypeInteger: 2 ** 31,
  corvaneFieldTypeSmallInteger: 2 ** 15,
}

/** The value as the database stores it, if the field may hold it. */
function check(field: Field, domain: TypeEntry['domains'][string] | null, value: unknown): unknown {
  const { type, alias, length } = field
  const refuse = (reason: string): never => {
    throw new ServiceFault(400, `"${alias}" ${reason}.`, [field.name])
  }
  if (value === null || (value === '' && type !== 'corvaneFieldTypeString')) {
    return field.nullable === false ? refuse('must not be empty') : null
  }
  if (type === 'corvaneFieldTypeString') {
    if (typeof value !== 'string' && typeof value !== 'number') return refuse('must be text')
    // Halves of a letter can't be written.
    const text = Buffer.from(String(value)).toString()
    if (text.includes('\0')) return refuse('can’t contain the null character')
    if (length && [...text].length > length) return refuse(`can have up to ${length} characters`)
    return checkDomain(text)
  }
  const number = typeof value === 'string' ? Number(value) : value
  if (typeof number !== 'number' || !Number.isFinite(number)) return refuse('must be a number')
  if (type === 'corvaneFieldTypeDate') {
    if (Math.abs(number) > 8.64e15) return refuse('must be a date')
    return plainTime(new Date(checkDomain(number) as number))
  }
  const limit = wholeNumbers[type]
  if (limit && !Number.isInteger(number)) return refuse('must be a whole number')
  if (limit && (number >= limit || number < -limit)) return refuse('is out of range')
  return checkDomain(number)

  function checkDomain(plain: string | number) {
    if (isAllowed(plain, domain)) return plain
    return refuse(
      domain?.type === 'range'
        ? `must be between ${domain.range[0]} and ${domain.range[1]}`
        : `can't be "${plain}"`,
    )
  }
}
