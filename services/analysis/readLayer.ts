import kindOfField from '../../rules/fields/fieldKinds'
import convertValues from '../../rules/records/convertValues'
import type { LayerInfo } from '../../rules/records/readRecords'
import { quote } from '../database/columns'
import { integer } from '../database/fields'
import type { Field, FieldTypeName, GeometryTypeName } from '../database/Table'
import { checkTable, maxRecords, tooManyRecordsFault } from '../formats/layersOf'
import { type GeometryJson, kindOf, toGeoJson } from '../geometry/json'
import { type ReferenceJson, readSpatialReference } from '../geometry/references'
import wrapToWorld from '../geometry/wrapToWorld'
import conditionOf from '../layers/conditionOf'
import inSlices, { sliceCondition, writeCost } from '../layers/inSlices'
import { requireUserAccess } from '../layers/layerOperation'
import Values from '../layers/Values'
import Reader from '../printing/Reader'
import readAll from '../printing/readAll'
import ServiceFault from '../ServiceFault'
import batchesOf from '../turns/batchesOf'
import Pause from '../turns/Pause'
import type { default as AnalysisTable, Column } from './AnalysisTable'
import { dataFields, sourceIdField } from './fields'
import { halfWorld, lateral, validArea } from './places'
import { recordsOf } from './records'
import type Workspace from './Workspace'

interface Feature {
  geometry?: GeometryJson | null
  attributes?: Record<string, unknown> | null
}

/** A layer without a URL. */
interface Collection {
  name?: string
  geometryType?: string
  spatialReference?: ReferenceJson
  objectIdField?: string | null
  displayField?: string
  fields?: { name: string; type: string; alias?: string }[]
  features: Feature[]
}

interface RequestedLayer extends Partial<Collection> {
  url?: string
  filter?: string
  serviceToken?: string
  layerDefinition?: Partial<Collection>
  featureSet?: Partial<Collection>
  featureCollection?: Partial<Collection>
}

/** Reads a layer that a request specifies by its URL and filter, or includes with its features. */
export default async function readLayer(
  workspace: Workspace,
  text: string,
  parameter: string,
): Promise<AnalysisTable> {
  let requested: RequestedLayer
  try {
    requested = JSON.parse(text)
  } catch {
    throw new ServiceFault(400, `The parameter "${parameter}" isn’t a layer.`)
  }
  const input = await (requested?.url
    ? readFromUrl(workspace, requested, requested.url)
    : readCollection(workspace, requested, parameter))
  if (!input.count) throw new ServiceFault(400, `"${input.name}" has no records to analyze.`)
  workspace.run.info(`"${input.name}" has ${input.count.toLocaleString('en')} records.`)
  return input
}

async function readFromUrl(
  workspace: Workspace,
  requested: RequestedLayer,
  url: string,
): Promise<AnalysisTable> {
  const reader = new Reader(workspace.run)
  const [, demo, service, id] =
    /^(\/demo)?\/server\/rest\/services\/(.+)\/(?:Map|Feature)Server\/(\d+)$/i.exec(
      decodeURIComponent(reader.localPath(url) ?? ''),
    ) ?? []
  return service
    ? readLocalLayer(workspace, requested, service, !!demo, Number(id))
    : readRemoteLayer(workspace, requested, url, reader)
}

/** Reads a layer of these services, with the same conditions as for a map. */
async function readLocalLayer(
  workspace: Workspace,
  { filter }: RequestedLayer,
  name: string,
  hosted: boolean,
  id: number,
) {
  const { context, user } = workspace.run
  const service = context.catalog.findService(name, hosted)
  const layer = service && context.catalog.findLayer(service, id)
  if (!layer?.table || layer.broken) throw new ServiceFault(404, `There is no layer ${id} in "${name}".`)
  requireUserAccess(context, user, service!)
  const { database } = context
  const { table, geometryType, displayField, renderer } = layer
  const values = new Values()
  const condition = conditionOf(layer, { where: [filter], area: workspace.area }, values)
  // Copies leave out keys, so the IDs are read like other numbers.
  const records = recordsOf({ ...layer, fields: [...dataFields(layer), integer('OBJECTID', 'ID')] })
  const text = `SELECT ${records} AS records FROM ${quote(table)} WHERE ${condition} AND ${sliceCondition(values)}`
  // Computed values are copied, not computed again. Coordinates keep all of their digits.
  const fields = withColumnNames(
    dataFields(layer).map(({ computed, axis, ...field }) => (axis ? { ...field, format: null } : field)),
  )
  const layerInfo = {
    name: layer.name,
    geometryType,
    displayField,
    renderer,
    fields: [...fields, sourceIdField],
  }
  const parseShape = geometryType === 'corvaneGeometryPolygon' ? validArea : undefined
  return workspace.importTable({ ...layerInfo, parseShape }, (addRecords) =>
    inSlices(database, table, writeCost, async (...range) => {
      const [{ records }] = await database.query<{ records: string | null }>(text, [...values.list, ...range])
      if (records) await addRecords(records)
      return []
    }),
  )
}

/** Reads a layer of another server. */
async function readRemoteLayer(
  workspace: Workspace,
  { filter, serviceToken: token }: RequestedLayer,
  url: string,
  reader: Reader,
) {
  const layerInfo = await reader.json<Partial<Collection> & LayerInfo>(url, { token })
  const parameters = { where: filter || '1=1', outFields: '*', outSR: 102100, returnGeometry: true, token }
  const { features, isComplete } = await readAll<Feature>(reader, url, parameters, layerInfo, maxRecords)
  if (features.length > maxRecords) throw tooManyRecordsFault(layerInfo.name ?? 'Layer')
  if (!isComplete)
    throw new ServiceFault(400, `"${layerInfo.name}" has more records than its server returns.`)
  return importFeatures(workspace, { ...layerInfo, spatialReference: { wkid: 102100 }, features })
}

/** A collection comes in several forms: its parts next to each other, or all in one record. */
function readCollection(
  workspace: Workspace,
  requested: RequestedLayer,
  parameter: string,
): Promise<AnalysisTable> {
  const { layerDefinition, featureSet, featureCollection } = requested ?? {}
  const merged = { ...layerDefinition, ...requested, ...featureSet, ...featureCollection }
  if (!Array.isArray(merged.features))
    throw new ServiceFault(400, `The parameter "${parameter}" must be a layer or a set of features.`)
  const name = merged.name || layerDefinition?.name || 'Drawn Features'
  return importFeatures(workspace, {
    ...merged,
    fields: layerDefinition?.fields ?? merged.fields,
    name,
    features: merged.features,
  })
}

const supportedTypes: FieldTypeName[] = [
  'corvaneFieldTypeString',
  'corvaneFieldTypeInteger',
  'corvaneFieldTypeSmallInteger',
  'corvaneFieldTypeDouble',
  'corvaneFieldTypeSingle',
  'corvaneFieldTypeDate',
]

async function importFeatures(
  workspace: Workspace,
  { name = 'Layer', features, ...rest }: Collection,
): Promise<AnalysisTable> {
  const { database } = workspace
  const firstGeometry = features.find(({ geometry }) => geometry)?.geometry
  const kind = rest.geometryType ?? (firstGeometry ? kindOf(firstGeometry) : undefined)
  if (kind && !/^corvaneGeometry(Point|Multipoint|Polyline|Polygon|Envelope)$/.test(kind))
    throw new ServiceFault(400, `"${name}" has an unknown geometry type.`, [kind])
  const geometryReference = (firstGeometry as { spatialReference?: ReferenceJson } | undefined)
    ?.spatialReference
  const reference = JSON.stringify(geometryReference ?? rest.spatialReference ?? { wkid: 102100 })
  const { srid, geographic, webMercator } = await readSpatialReference(database, reference, name)
  const halfWidth = geographic ? 180 : webMercator && halfWorld
  const declaredFields = rest.fields ?? fieldsIn(features)
  const isSupported = ({ type }: { type: string }) => supportedTypes.includes(type as FieldTypeName)
  const readableFields = declaredFields.filter(
    ({ type }) => kindOfField(type) !== 'data' && !/OID|GlobalID$/.test(type),
  )
  // Values of other types that people can read become text, such as the GUIDs that refer to records of other layers.
  // They come last, because the first text names the records when the result is analyzed again.
  const convertedFields = readableFields
    .filter((field) => !isSupported(field))
    .map((field) => ({ ...field, type: 'corvaneFieldTypeString', isConverted: true }))
  const supportedFields = [...readableFields.filter(isSupported), ...convertedFields] as Column[]
  const idField = declaredFields.find(({ type }) => type === 'corvaneFieldTypeOID')?.name
  checkTable(name, supportedFields.length, features.length)
  const geometryType = kind === 'corvaneGeometryEnvelope' ? 'corvaneGeometryPolygon' : kind
  return workspace.importTable(
    {
      name,
      displayField: rest.displayField,
      area: workspace.area,
      geometryType: geometryType as GeometryTypeName,
      fields: withColumnNames(
        supportedFields.map(({ name, alias = name, type, length, domain, isConverted }) => ({
          name,
          alias,
          type,
          length,
          domain,
          isConverted,
          format: isMeasured(features, name) ? undefined : null,
        })),
      ).concat(sourceIdField),
      parseShape(text) {
        const parsed = lateral(`ST_SetSRID(ST_GeomFromGeoJSON(${text}), ${srid})`, 'parsed')
        const projected = `(SELECT ST_Transform(${halfWidth ? wrapToWorld('parsed', halfWidth) : 'parsed'}, 3857) FROM ${parsed})`
        return geometryType === 'corvaneGeometryPolygon' ? validArea(projected) : projected
      },
    },
    async (addRecords) => {
      const ids = idsIn(features, idField ?? rest.objectIdField)
      const records = await toJsonRecords(features, supportedFields, ids)
      for (const batch of batchesOf(records, ({ length }) => length)) await addRecords(`[${batch}]`)
    },
  )
}

/** Whether a field has values such as 243.15578927743135. Users see these rounded. */
function isMeasured(features: Feature[], name: string): boolean {
  return features.slice(0, 100).some(({ attributes }) => /\.\d{9}/.test(String(attributes?.[name])))
}

/**
 * The features' own IDs. If no key is declared, the page names it "OBJECTID", but a column with that name can also mean
 * something else, and have a value several times. Empty if not all features have an ID that can be stored.
 */
function idsIn(features: Feature[], declaredKey?: string | null): unknown[] {
  const key = declaredKey || 'OBJECTID'
  const ids = features.map(({ attributes }) => valueIn(attributes?.[key], sourceIdField.type))
  const canBeKey = declaredKey || new Set(ids).size === ids.length
  return canBeKey && ids.every(Number.isInteger) ? ids : []
}

/** Converts each feature to a JSON list: its shape, then its values, then its ID. */
async function toJsonRecords(features: Feature[], fields: Field[], ids: unknown[]): Promise<string[]> {
  const pause = new Pause()
  const records: string[] = []
  for (const [index, feature] of features.entries()) {
    const [{ geometry, attributes }] = convertValues([feature], fields)
    const shape = hasLocation(geometry) ? toGeoJson(geometry) : null
    const values = fields.map(({ name, type }) => valueIn(attributes?.[name], type))
    records.push(JSON.stringify([shape, ...values, ids[index]]))
    if (pause.isDue) await pause.take()
  }
  return records
}

/** Values of this size or more can't be stored. */
const maxValues: Partial<Record<FieldTypeName, number>> = {
  corvaneFieldTypeInteger: 2 ** 31,
  corvaneFieldTypeSmallInteger: 2 ** 15,
  corvaneFieldTypeSingle: 2 ** 128,
  corvaneFieldTypeDate: 8.64e15,
}

/** Invalid numbers and dates become null. */
function valueIn(value: unknown, type: FieldTypeName): unknown {
  if (value == null || type === 'corvaneFieldTypeString') return value ?? null
  const number = Number(value)
  return Math.abs(number) < (maxValues[type] ?? Infinity) ? number : null
}

/** A point without coordinates has no location. */
function hasLocation(geometry: GeometryJson | null | undefined): geometry is GeometryJson {
  return !!geometry && !('x' in geometry && !Number.isFinite(Number(geometry.x ?? 'NaN')))
}

/** The fields of features that come without a description. */
function fieldsIn(features: Feature[]) {
  const fieldTypes = new Map<string, string>()
  for (const { attributes } of features) {
    for (const [name, value] of Object.entries(attributes ?? {})) {
      if (value === null) continue
      if (/^(objectid|fid)$/i.test(name)) fieldTypes.set(name, 'corvaneFieldTypeOID')
      else if (typeof value !== 'number') fieldTypes.set(name, 'corvaneFieldTypeString')
      else if (!fieldTypes.has(name)) fieldTypes.set(name, 'corvaneFieldTypeDouble')
    }
  }
  return [...fieldTypes].map(([name, type]) => ({ name, type, alias: name }))
}

const maxNameLength = 60

/**
 * Gives fields names that columns can have: unique, and not those of the key or the shape. Simple names are uppercase
 * until the result is finished, because statements use lowercase names for their own values.
 */
export function withColumnNames(fields: Column[]): Column[] {
  const usedNames = new Set(['OBJECTID', 'SHAPE'])
  return fields.map((field) => {
    const original = field.publicName ?? field.name
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these characters would end the statement
    let base = original.slice(0, maxNameLength).replace(/[\0-\x1f]/g, '') || 'FIELD'
    while (Buffer.byteLength(base) > maxNameLength) base = base.slice(0, -1)
    let publicName = base
    for (let number = 1; usedNames.has(publicName.toUpperCase()); number++) publicName = `${base}_${number}`
    usedNames.add(publicName.toUpperCase())
    const name = /^\w+$/.test(publicName) ? publicName.toUpperCase() : publicName
    return { ...field, name, publicName, sourceName: original }
  })
}
