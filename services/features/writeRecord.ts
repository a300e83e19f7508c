import type { LayerEntry } from '../catalog/types'
import { columnTypes, quote } from '../database/columns'
import type { Statement } from '../database/Database'
import type { Field } from '../database/Table'
import type { GeometryJson } from '../geometry/json'
import { kindOf, toGeoJson } from '../geometry/json'
import type { Reference } from '../geometry/references'
import Values from '../layers/Values'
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
  /** A new record keeps the global id that it comes with. */
  globalId?: string
  /** The record's type as it is stored, for a change that doesn't give another. */
  kind?: unknown
}

/** The statement that adds a record; it answers the record's ids. */
export function insertion(edit: Edit): Statement {
  const { layer, globalId } = edit
  const values = new Values()
  const columns = columnsOf(edit, values, true)
  const { creatorField, creationDateField } = layer.tracking ?? {}
  if (creatorField) columns.set(creatorField, values.add(edit.user, 'text'))
  if (creationDateField) columns.set(creationDateField, now)
  const idField = globalIdField(layer)
  if (globalId && idField) columns.set(idField.name, values.add(globalId, 'uuid'))
  const names = [...columns.keys()].map(quote)
  const content = names.length
    ? `(${names.join(', ')}) VALUES (${[...columns.values()].join(', ')})`
    : 'DEFAULT VALUES'
  return {
    text: `INSERT INTO ${quote(layer.table!)} ${content} RETURNING ${idsOf(layer)}`,
    parameters: values.list,
  }
}

/** The statement that changes what is given of a record, and leaves the rest. */
export function change(edit: Edit, objectId: number): Statement {
  const { layer } = edit
  const values = new Values()
  const columns = columnsOf(edit, values, false)
  if (!columns.size) throw new ServiceFault(400, 'Nothing to change is given.')
  const changes = [...columns].map(([name, value]) => `${quote(name)} = ${value}`)
  return {
    text: `UPDATE ${quote(layer.table!)} SET ${changes.join(', ')}
      WHERE "OBJECTID" = ${values.add(objectId, 'int')} RETURNING ${idsOf(layer)}`,
    parameters: values.list,
    required: true,
  }
}

export function deletion(layer: LayerEntry, objectId: number): Statement {
  return {
    text: `DELETE FROM ${quote(layer.table!)} WHERE "OBJECTID" = $1::int RETURNING ${idsOf(layer)}`,
    parameters: [objectId],
    required: true,
  }
}

/** A table is never made anew from its source once a record was edited, or got a photograph. */
export function markEdited({ table }: LayerEntry): Statement {
  return { text: 'UPDATE prepared SET edited = true WHERE name = $1 AND NOT edited', parameters: [table] }
}

export function globalIdField({ fields = [] }: LayerEntry): Field | undefined {
  return fields.find(({ type }) => type === 'corvaneFieldTypeGlobalID')
}

const now = "date_trunc('milliseconds', now() AT TIME ZONE 'UTC')"

function idsOf(layer: LayerEntry): string {
  const field = globalIdField(layer)
  return `"OBJECTID" AS id${field ? `, '{' || upper(${quote(field.name)}::text) || '}' AS global_id` : ''}`
}

function columnsOf(
  { layer, feature, reference, user, kind: stored }: Edit,
  values: Values,
  isNew: boolean,
): Map<string, string> {
  const columns = new Map<string, string>()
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
    columns.set(field.name, values.add(check({ ...field, domain }, value), columnTypes[field.type]))
  }
  const [unknown] = given.keys()
  if (unknown) throw new ServiceFault(400, `The layer has no field "${unknown}".`)
  if (feature.geometry && layer.geometryType) {
    columns.set('shape', shapeOf(layer, feature.geometry, reference, values))
  }
  if (layer.tracking && (columns.size || isNew)) {
    columns.set(layer.tracking.editorField, values.add(user, 'text'))
    columns.set(layer.tracking.editDateField, now)
  }
  return columns
}

/** Metres, for whoever has drawn many times round the world. */
const farthest = 1e9

function shapeOf(
  { geometryType }: LayerEntry,
  geometry: GeometryJson,
  { srid, webMercator }: Reference,
  values: Values,
): string {
  if (kindOf(geometry) !== geometryType) {
    throw new ServiceFault(400, `The layer holds no geometries of the kind "${kindOf(geometry)}".`)
  }
  const shape = toGeoJson(geometry)
  if (!(shape.coordinates as unknown[]).length) throw new ServiceFault(400, 'The geometry is empty.')
  // Other systems find out by themselves. A single such record would spoil the extent of its layer.
  if (webMercator && (shape.coordinates as number[][]).flat(3).some((metres) => Math.abs(metres) > farthest))
    throw new ServiceFault(400, 'The geometry does not lie on the earth.')
  const text = values.add(JSON.stringify(shape), 'text')
  const given = `ST_SetSRID(ST_GeomFromGeoJSON(${text}), ${webMercator ? 3857 : Number(srid)})`
  const stored = webMercator ? given : `ST_Transform(${given}, 3857)`
  if (geometryType !== 'corvaneGeometryPolygon') return stored
  return `ST_ForcePolygonCW(ST_CollectionExtract(ST_MakeValid(${stored}), 3))`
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
    const text = String(value)
    if (text.includes('\0')) return refuse('must not hold the character 0')
    if (length && [...text].length > length) return refuse(`may have ${length} characters at most`)
    return checkDomain(text)
  }
  const number = typeof value === 'string' ? Number(value) : value
  if (typeof number !== 'number' || !Number.isFinite(number)) return refuse('must be a number')
  if (type === 'corvaneFieldTypeDate') {
    if (Math.abs(number) > 8.64e15) return refuse('must be a date')
    return new Date(checkDomain(number) as number).toISOString().replace(/^\+0*/, '').slice(0, -1)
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
