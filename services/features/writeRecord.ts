import { randomUUID } from 'node:crypto'
import fieldNameMatcher from '../../rules/fields/fieldNameMatcher'
import { domainOf } from '../../rules/fields/getCodedValueName'
import isAllowed from '../../rules/fields/isAllowed'
import type { LayerEntry, TypeEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type { Statement } from '../database/Database'
import type { Field } from '../database/Table'
import type { GeometryJson } from '../geometry/json'
import { kindOf, toGeoJson } from '../geometry/json'
import type { SourceShape } from '../geometry/projectShapes'
import type { SpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'

export interface FeatureJson {
  attributes?: Record<string, unknown>
  geometry?: (GeometryJson & { spatialReference?: object }) | null
}

export interface Edit {
  layer: LayerEntry
  feature: FeatureJson
  /** The coordinate system of the feature's geometry. */
  reference: SpatialReference
  user: string | null
  time: Date
  /** Values that the record had before are allowed again, even if they wouldn't be now. */
  pastStates: State[]
}

/** A record's values at some time, for the fields that don't allow every value. */
export type State = Record<string, unknown>

/** The values to write into a record, by column. A `SourceShape` has to be prepared before it can be stored. */
export type Cells = Record<string, unknown> & {
  shape?: SourceShape | string | null
  /** Not a column. If the record no longer has this stamp, nothing is written. `state` contains its previous values. */
  ''?: { stamp?: string; state?: State }
}

/**
 * The values of a new record, with the global ID that it was given. If the record existed before, it also keeps its
 * object ID, its creator, and its creation date.
 */
export function newCells(edit: Edit, globalId: string, restored: Cells): Cells {
  const { layer, user, time } = edit
  const cells = cellsOf(edit)
  const { creatorField, creationDateField } = layer.tracking ?? {}
  if (creatorField) cells[creatorField] = user
  if (creationDateField) cells[creationDateField] = formatTime(time)
  const idField = globalIdField(layer)
  if (idField) cells[idField.name] = globalId || randomUUID()
  return { ...cells, ...restored }
}

/** The values that change in a record that contains `stored`. */
export function changedCells(edit: Edit, stored: State): Cells {
  const cells = cellsOf(edit, stored)
  if (!Object.keys(cells).length) throw new ServiceFault(400, 'There are no changes to save.')
  return cells
}

/** The statement that adds records. It returns the IDs of each, in order. */
export function insertStatement(layer: LayerEntry, records: Cells[]): Statement {
  const [columns, values] = columnsOf(layer, records)
  const table = quote(layer.table!)
  // In `NULL::path`, the name would mean the database's own type.
  const emptyRecord = `(SELECT " " FROM ${table} AS " " LIMIT 0)`
  return {
    text: `INSERT INTO ${table} ("OBJECTID", ${columns})
      SELECT coalesce("OBJECTID", nextval((SELECT pg_get_serial_sequence($2::text, 'OBJECTID')))), ${values}
      FROM json_populate_recordset(${emptyRecord}, $1::text::json) RETURNING ${idsOf(layer)}`,
    parameters: [JSON.stringify(records), table],
    required: records.length,
  }
}

/** The statement that changes the given values of each record, and keeps the others. */
export function updateStatement(layer: LayerEntry, records: Cells[]): Statement {
  const [columns, values] = columnsOf(layer, records)
  const text = `UPDATE ${quote(layer.table!)} AS record
      SET (${columns}) = (SELECT ${values} FROM jsonb_populate_record(record.*, list.value))
      FROM ${selectedRecords} RETURNING ${idsOf(layer)}`
  const hasOldState = records.some((cells) => cells['']?.state)
  return writeStatement(layer, text, records, hasOldState)
}

export function deleteStatement(layer: LayerEntry, records: Cells[]): Statement {
  const text = `DELETE FROM ${quote(layer.table!)} AS record USING ${selectedRecords} RETURNING ${idsOf(layer)}`
  return writeStatement(layer, text, records, true)
}

/** Selects the records to write, if they haven't changed since their user saw them. */
const selectedRecords = `jsonb_array_elements($1::text::jsonb) AS list
      WHERE "OBJECTID" = (list.value ->> 'OBJECTID')::int
        AND record.xmin::text = coalesce(list.value -> '' ->> 'stamp', record.xmin::text)`

/** How many former records are remembered. This takes a few megabytes. */
const maxFormerRecords = 100_000

/**
 * With `isRemembered`, records with a global ID are remembered, and can be restored with their IDs and their creator.
 */
function writeStatement(layer: LayerEntry, text: string, records: Cells[], isRemembered: boolean): Statement {
  const parameters = [JSON.stringify(records)]
  const required = records.length
  if (!isRemembered || !globalIdField(layer)) return { text, parameters, required }
  const { creatorField, creationDateField } = layer.tracking ?? {}
  const created = [creatorField, creationDateField]
    .flatMap((name) => (name ? `'${name}', record.${quote(name)}` : []))
    .join(', ')
  return {
    text: `WITH written AS (${text}, list.value -> '' -> 'state' AS state, jsonb_build_object(${created}) AS created),
      forgotten AS (DELETE FROM former_records WHERE number IN (SELECT number FROM former_records
        WHERE number <= (SELECT max(number) FROM former_records) - ${maxFormerRecords} FOR UPDATE SKIP LOCKED)),
      remembered AS (INSERT INTO former_records (layer, global_id, object_id, state, created)
        SELECT $2::text, global_id::uuid, id, state, created FROM written)
      SELECT id, global_id FROM written`,
    parameters: [...parameters, layer.table],
    required,
  }
}

/** Marks a table as edited, so that it is never created again from its source. This also counts for attachments. */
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

/** Formats a time like the database. */
function formatTime(time: Date): string {
  return time.toISOString().replace(/^\+0*/, '').slice(0, -1)
}

/** The columns to write, and their values. The object ID only identifies the record. */
function columnsOf({ fields = [] }: LayerEntry, records: Cells[]): [columns: string, values: string] {
  const names = new Set(records.flatMap((cells) => Object.keys(cells)))
  for (const name of ['OBJECTID', '']) names.delete(name)
  const columns = [...names].map(quote)
  const axisFields = names.has('shape') ? fields.filter(({ axis }) => axis) : []
  return [
    [...columns, ...axisFields.map(({ name }) => quote(name))].join(', '),
    [...columns, ...axisFields.map(degreesSql)].join(', '),
  ]
}

/**
 * The SQL for one coordinate of a record's point. The existing value stays exactly as it is while it fits the location.
 */
function degreesSql({ name, axis }: Field): string {
  const [column, degrees] = [quote(name), `ST_${axis}(ST_Transform(shape, 4326))`]
  return `CASE WHEN ${column} IS NULL OR abs(${column} - ${degrees}) > 1e-7
    THEN round(${degrees}::numeric, 7) ELSE ${column} END`
}

/** The fields that don't allow every value. */
export function limitedFields({ fields = [], types = [], typeIdField }: LayerEntry): Field[] {
  const isLimited = ({ name, domain }: Field) =>
    domain || name === typeIdField || types.some(({ domains }) => domains[name])
  return fields.filter((field) => field.type !== 'corvaneFieldTypeDate' && isLimited(field))
}

/** Whether a record contains values that its type doesn't allow, from an earlier version or another program. */
export function hasInvalidValues(layer: LayerEntry, state: State): boolean {
  const kind = typeIn(layer, state[layer.typeIdField ?? ''])
  return limitedFields(layer).some(
    (field) => state[field.name] !== null && !isAllowed(state[field.name], domainOf(field, kind)),
  )
}

function typeIn({ types }: LayerEntry, typeId: unknown): TypeEntry | undefined {
  return types?.find(({ id }) => String(id) === String(typeId))
}

function cellsOf({ layer, feature, reference, user, time, pastStates }: Edit, stored?: State): Cells {
  const cells: Cells = {}
  // A table can have the fields "NAME" and "name".
  const fieldNameOf = fieldNameMatcher((layer.fields ?? []).map(({ name }) => name))
  const attributes = new Map(
    Object.entries(feature.attributes ?? {}).map(([name, value]) => [fieldNameOf(name), value]),
  )
  const { typeIdField = '' } = layer
  const typeId = attributes.get(fieldNameOf(typeIdField)) ?? stored?.[typeIdField]
  const kind = typeIn(layer, typeId)
  const isSame = (one: unknown, other: unknown) => String(one) === String(other)
  const changesType = !!stored && !isSame(typeId, stored[typeIdField])
  for (const field of layer.fields ?? []) {
    let value = attributes.get(field.name)
    attributes.delete(field.name)
    if (field.editable === false || field.axis) continue
    if (value === undefined && !stored) value = field.defaultValue ?? null
    const domain = domainOf(field, kind)
    const existing = stored?.[field.name] ?? null
    // If the record's type changes, its other values have to be allowed, too.
    if (value === undefined && changesType && existing !== null) check(field, domain, existing)
    if (value === undefined) continue
    const hadValueBefore = () =>
      pastStates.some((state) => isSame(state[typeIdField], typeId) && isSame(state[field.name], value))
    cells[field.name] = check(field, isAllowed(value, domain) || !hadValueBefore() ? domain : null, value)
  }
  const [unknown] = attributes.keys()
  if (unknown) throw new ServiceFault(400, `The layer has no field "${unknown.toUpperCase()}".`)
  if (layer.geometryType && feature.geometry && hasLocation(feature.geometry))
    cells.shape = shapeOf(layer, feature.geometry, reference)
  if (layer.tracking && (!stored || Object.keys(cells).length)) {
    cells[layer.tracking.editorField] = user
    cells[layer.tracking.editDateField] = formatTime(time)
  }
  return cells
}

/** Some programs send null for the coordinates of a point that they don't know. As numbers, these would be 0. */
function hasLocation(geometry: GeometryJson): boolean {
  const { x, y } = geometry as { x?: unknown; y?: unknown }
  return ![x, y].some((value) => value === null || value === '')
}

/** The limit for coordinates in meters, high enough for drawing many times around the world. */
const maxCoordinate = 1e9

function shapeOf(
  { geometryType }: LayerEntry,
  geometry: GeometryJson,
  { srid, webMercator }: SpatialReference,
): SourceShape | string {
  if (kindOf(geometry) !== geometryType) {
    throw new ServiceFault(400, `The layer can't store geometries of the type "${kindOf(geometry)}".`)
  }
  const shape = toGeoJson(geometry)
  if (!(shape.coordinates as unknown[]).length) throw new ServiceFault(400, 'The geometry is empty.')
  // A single record this far away would spoil the layer's extent. Other coordinate systems are checked when they are
  // converted to web Mercator.
  const isFar = (meters: number) => Math.abs(meters) > maxCoordinate
  if (webMercator && (shape.coordinates as number[][]).flat(3).some(isFar))
    throw new ServiceFault(400, 'The geometry is outside the valid range of coordinates.')
  const text = JSON.stringify(shape)
  return webMercator && geometryType !== 'corvaneGeometryPolygon' ? text : { text, srid }
}

const integerLimits: Partial<Record<Field['type'], number>> = {
  corvaneFieldTypeInteger: 2 ** 31,
  corvaneFieldTypeSmallInteger: 2 ** 15,
}

/** The value in the form that the database stores. Throws if the field doesn't allow it. */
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
    // Half a surrogate pair can't be stored.
    const text = Buffer.from(String(value)).toString()
    if (text.includes('\0')) return refuse('can’t contain the null character')
    if (length && [...text].length > length) return refuse(`can have up to ${length} characters`)
    return checkDomain(text)
  }
  const number = typeof value === 'string' ? Number(value) : value
  if (typeof number !== 'number' || !Number.isFinite(number)) return refuse('must be a number')
  if (type === 'corvaneFieldTypeDate') {
    if (Math.abs(number) > 8.64e15) return refuse('must be a date')
    return formatTime(new Date(checkDomain(number) as number))
  }
  const limit = integerLimits[type]
  if (limit && !Number.isInteger(number)) return refuse('must be a whole number')
  if (limit && (number >= limit || number < -limit)) return refuse('is out of range')
  return checkDomain(number)

  function checkDomain(converted: string | number) {
    if (isAllowed(converted, domain)) return converted
    return refuse(
      domain?.type === 'range'
        ? `must be between ${domain.range[0]} and ${domain.range[1]}`
        : `can't be "${converted}"`,
    )
  }
}
