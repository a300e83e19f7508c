import { randomUUID } from 'node:crypto'
import type { LayerEntry } from '../catalog/types'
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
}

/** What is written into a record, by column; a shape that isn't made ready yet can't be stored. */
export type Cells = Record<string, unknown> & { shape?: GivenShape | string | null }

/** What a new record holds; it keeps the global id that it comes with. */
export function newCells(edit: Edit, globalId: string): Cells {
  const { layer, user, time } = edit
  const cells = cellsOf(edit, true)
  const { creatorField, creationDateField } = layer.tracking ?? {}
  if (creatorField) cells[creatorField] = user
  if (creationDateField) cells[creationDateField] = plainTime(time)
  const idField = globalIdField(layer)
  if (idField) cells[idField.name] = globalId || randomUUID()
  return cells
}

/** What changes of a record, whose type as it is stored is `kind`. */
export function changedCells(edit: Edit, kind: unknown): Cells {
  const cells = cellsOf(edit, false, kind)
  if (!Object.keys(cells).length) throw new ServiceFault(400, 'Nothing to change is given.')
  return cells
}

/** The statement that adds records; it answers the ids of each, in their order. */
export function insertion(layer: LayerEntry, records: Cells[]): Statement {
  const columns = columnsOf(records)
  const table = quote(layer.table!)
  return {
    text: `INSERT INTO ${table} (${columns}) SELECT ${columns} FROM json_populate_recordset(NULL::${table}, $1::text::json)
      RETURNING ${idsOf(layer)}`,
    parameters: [JSON.stringify(records)],
    required: records.length,
  }
}

/** The statement that changes what is given of each record, and leaves the rest. */
export function change(layer: LayerEntry, records: Cells[]): Statement {
  const columns = columnsOf(records)
  return {
    text: `UPDATE ${quote(layer.table!)} AS record
      SET (${columns}) = (SELECT ${columns} FROM jsonb_populate_record(record, list.value))
      FROM jsonb_array_elements($1::text::jsonb) AS list
      WHERE "OBJECTID" = (list.value ->> 'OBJECTID')::int RETURNING ${idsOf(layer)}`,
    parameters: [JSON.stringify(records)],
    required: records.length,
  }
}

export function deletion(layer: LayerEntry, records: Cells[]): Statement {
  return {
    text: `DELETE FROM ${quote(layer.table!)} WHERE "OBJECTID" = ANY($1::int[]) RETURNING ${idsOf(layer)}`,
    parameters: [records.map(({ OBJECTID }) => OBJECTID)],
    required: records.length,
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

/** The key alone says which record it is. */
function columnsOf(records: Cells[]): string {
  const names = new Set(records.flatMap((cells) => Object.keys(cells)))
  names.delete('OBJECTID')
  return [...names].map(quote).join(', ')
}

function cellsOf({ layer, feature, reference, user, time }: Edit, isNew: boolean, stored?: unknown): Cells {
  const cells: Cells = {}
  const given = new Map(
    Object.entries(feature.attributes ?? {}).map(([name, value]) => [name.toUpperCase(), value]),
  )
  const typeId = given.get(layer.typeIdField?.toUpperCase() ?? '') ?? stored
  const kind = layer.types?.find(({ id }) => id === typeId)
  for (const field of layer.fields ?? []) {
    const name = field.name.toUpperCase()
    let value = given.get(name)
    given.delete(name)
    if (field.editable === false) continue
    if (value === undefined && isNew) value = field.defaultValue ?? null
    if (value === undefined) continue
    const own = kind?.domains[field.name]
    const domain = own && own.type !== 'inherited' ? own : field.domain
    cells[field.name] = check({ ...field, domain }, value)
  }
  const [unknown] = given.keys()
  if (unknown) throw new ServiceFault(400, `The layer has no field "${unknown}".`)
  if (layer.geometryType && feature.geometry) cells.shape = shapeOf(layer, feature.geometry, reference)
  if (layer.tracking && (isNew || Object.keys(cells).length)) {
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
    throw new ServiceFault(400, `The layer holds no geometries of the kind "${kindOf(geometry)}".`)
  }
  const shape = toGeoJson(geometry)
  if (!(shape.coordinates as unknown[]).length) throw new ServiceFault(400, 'The geometry is empty.')
  // Other systems find out by themselves. A single such record would spoil the extent of its layer.
  const isFar = (metres: number) => Math.abs(metres) > farthest
  if (webMercator && (shape.coordinates as number[][]).flat(3).some(isFar))
    throw new ServiceFault(400, 'The geometry does not lie on the earth.')
  const text = JSON.stringify(shape)
  return webMercator && geometryType !== 'corvaneGeometryPolygon' ? text : { text, srid }
}

const wholeNumbers: Partial<Record<Field['type'], number>> = {
  corvaneFieldTypeInteger: 2 ** 31,
  corvaneFieldTypeSmallInteger: 2 ** 15,
}

/** The value as the database stores it, if the field may hold it. */
function check(field: Field, value: unknown): unknown {
  const { type, alias, length, domain } = field
  const refuse = (reason: string): never => {
    throw new ServiceFault(400, `"${alias}" ${reason}.`, [field.name])
  }
  if (value === null || (value === '' && type !== 'corvaneFieldTypeString')) {
    return field.nullable === false ? refuse('must not be empty') : null
  }
  if (type === 'corvaneFieldTypeString') {
    if (typeof value !== 'string' && typeof value !== 'number') return refuse('must be a text')
    // Halves of a letter can't be written.
    const text = Buffer.from(String(value)).toString()
    if (text.includes('\0')) return refuse('must not hold the character 0')
    if (length && [...text].length > length) return refuse(`may have ${length} characters at most`)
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
    if (domain?.type === 'range' && (Number(plain) < domain.range[0] || Number(plain) > domain.range[1])) {
      return refuse(`must lie between ${domain.range[0]} and ${domain.range[1]}`)
    }
    if (domain?.type === 'codedValue' && !domain.codedValues.some(({ code }) => code === plain)) {
      return refuse(`can't be "${plain}"`)
    }
    return plain
  }
}
