import type { Described } from '../../rules/records/readRecords'
import valuesByType from '../../rules/records/valuesByType'
import { quote } from '../database/columns'
import type { Field, FieldTypeName, GeometryTypeName } from '../database/Table'
import { checkTable, mostRecords, tooMany } from '../formats/layersOf'
import inWorld from '../geometry/inWorld'
import { type GeometryJson, kindOf, toGeoJson } from '../geometry/json'
import { type ReferenceJson, readReference } from '../geometry/references'
import conditionOf from '../layers/conditionOf'
import inSlices, { idsAfter, writeCost } from '../layers/inSlices'
import { admitUser } from '../layers/layerOperation'
import Values from '../layers/Values'
import Reader from '../printing/Reader'
import readAll from '../printing/readAll'
import ServiceFault from '../ServiceFault'
import Pause from '../turns/Pause'
import portionsOf from '../turns/portionsOf'
import { dataFields } from './fields'
import { halfWorld, lateral, validArea } from './places'
import { recordsOf } from './records'
import type { Column, default as Sheet } from './Sheet'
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
  fields?: { name: string; type: string; alias?: string }[]
  features: Feature[]
}

interface Given extends Partial<Collection> {
  url?: string
  filter?: string
  serviceToken?: string
  layerDefinition?: Partial<Collection>
  featureSet?: Partial<Collection>
  featureCollection?: Partial<Collection>
}

/** Reads a layer that a request specifies by its URL and filter, or includes with its features. */
export default async function readLayer(work: Workspace, text: string, parameter: string): Promise<Sheet> {
  let given: Given
  try {
    given = JSON.parse(text)
  } catch {
    throw new ServiceFault(400, `The parameter "${parameter}" isn’t a layer.`)
  }
  const sheet = await (given?.url
    ? readAddress(work, given, given.url)
    : readCollection(work, given, parameter))
  if (!sheet.count) throw new ServiceFault(400, `"${sheet.name}" has no records to analyze.`)
  work.run.say(`"${sheet.name}" has ${sheet.count.toLocaleString('en')} records.`)
  return sheet
}

async function readAddress(work: Workspace, given: Given, url: string): Promise<Sheet> {
  const reader = new Reader(work.run)
  const [, demo, service, id] =
    /^(\/demo)?\/server\/rest\/services\/(.+)\/(?:Map|Feature)Server\/(\d+)$/i.exec(
      decodeURIComponent(reader.ownPath(url) ?? ''),
    ) ?? []
  return service ? readOwn(work, given, service, !!demo, Number(id)) : readOther(work, given, url, reader)
}

/** Reads a layer of these services, with the same conditions as for a map. */
async function readOwn(work: Workspace, { filter }: Given, name: string, hosted: boolean, id: number) {
  const { context, user } = work.run
  const service = context.catalog.service(name, hosted)
  const layer = service && context.catalog.layer(service, id)
  if (!layer?.table || layer.broken) throw new ServiceFault(404, `There is no layer ${id} in "${name}".`)
  admitUser(context, user, service!)
  const { database } = context
  const { table, geometryType, renderer } = layer
  const values = new Values()
  const condition = conditionOf(layer, { where: [filter], area: work.area }, values)
  const text = `SELECT ${recordsOf(layer)} AS records FROM ${quote(table)} WHERE ${condition} AND ${idsAfter(values)}`
  // Computed values are copied, not computed again.
  const fields = renamed(dataFields(layer).map(({ computed, axis, ...field }) => field))
  const described = { name: layer.name, geometryType, renderer, fields }
  const place = geometryType === 'corvaneGeometryPolygon' ? validArea : undefined
  return work.take({ ...described, place }, (take) =>
    inSlices(database, table, writeCost, async (...range) => {
      const [{ records }] = await database.query<{ records: string | null }>(text, [...values.list, ...range])
      if (records) await take(records)
      return []
    }),
  )
}

/** Reads a layer of another server. */
async function readOther(
  work: Workspace,
  { filter, serviceToken: token }: Given,
  url: string,
  reader: Reader,
) {
  const described = await reader.json<Partial<Collection> & Described>(url, { token })
  const question = { where: filter || '1=1', outFields: '*', outSR: 102100, returnGeometry: true, token }
  const { features, isWhole } = await readAll<Feature>(reader, url, question, described, mostRecords)
  if (features.length > mostRecords) throw tooMany(described.name ?? 'Layer')
  if (!isWhole) throw new ServiceFault(400, `"${described.name}" has more records than its server returns.`)
  return stage(work, { ...described, spatialReference: { wkid: 102100 }, features })
}

/** A collection comes in several forms: its parts next to each other, or all in one record. */
function readCollection(work: Workspace, given: Given, parameter: string): Promise<Sheet> {
  const { layerDefinition, featureSet, featureCollection } = given ?? {}
  const whole = { ...layerDefinition, ...given, ...featureSet, ...featureCollection }
  if (!Array.isArray(whole.features))
    throw new ServiceFault(400, `The parameter "${parameter}" must be a layer or a set of features.`)
  const name = whole.name || layerDefinition?.name || 'Drawn Features'
  return stage(work, {
    ...whole,
    fields: layerDefinition?.fields ?? whole.fields,
    name,
    features: whole.features,
  })
}

const types: FieldTypeName[] = [
  'corvaneFieldTypeString',
  'corvaneFieldTypeInteger',
  'corvaneFieldTypeSmallInteger',
  'corvaneFieldTypeDouble',
  'corvaneFieldTypeSingle',
  'corvaneFieldTypeDate',
]

async function stage(work: Workspace, { name = 'Layer', features, ...more }: Collection): Promise<Sheet> {
  const { database } = work
  const placed = features.find(({ geometry }) => geometry)?.geometry
  const kind = more.geometryType ?? (placed ? kindOf(placed) : undefined)
  if (kind && !/^corvaneGeometry(Point|Multipoint|Polyline|Polygon|Envelope)$/.test(kind))
    throw new ServiceFault(400, `"${name}" has an unknown geometry type.`, [kind])
  const own = (placed as { spatialReference?: ReferenceJson } | undefined)?.spatialReference
  const system = JSON.stringify(own ?? more.spatialReference ?? { wkid: 102100 })
  const { srid, geographic, webMercator } = await readReference(database, system, name)
  const half = geographic ? 180 : webMercator && halfWorld
  const described = more.fields ?? fieldsIn(features)
  const known = described.filter(({ type }) => types.includes(type as FieldTypeName)) as Field[]
  checkTable(name, known.length, features.length)
  const geometryType = kind === 'corvaneGeometryEnvelope' ? 'corvaneGeometryPolygon' : kind
  return work.take(
    {
      name,
      area: work.area,
      geometryType: geometryType as GeometryTypeName,
      fields: renamed(
        known.map(({ name, alias = name, type, length, domain }) => ({ name, alias, type, length, domain })),
      ),
      place(text) {
        const given = lateral(`ST_SetSRID(ST_GeomFromGeoJSON(${text}), ${srid})`, 'given')
        const placed = `(SELECT ST_Transform(${half ? inWorld('given', half) : 'given'}, 3857) FROM ${given})`
        return geometryType === 'corvaneGeometryPolygon' ? validArea(placed) : placed
      },
    },
    async (take) => {
      const records = await textsOf(features, known)
      for (const some of portionsOf(records, ({ length }) => length)) await take(`[${some}]`)
    },
  )
}

/** Converts each feature to a JSON list: its shape, then its values. */
async function textsOf(features: Feature[], fields: Field[]): Promise<string[]> {
  const pause = new Pause()
  const records: string[] = []
  for (const feature of features) {
    const [{ geometry, attributes }] = valuesByType([feature], fields)
    const shape = isPlaced(geometry) ? toGeoJson(geometry) : null
    records.push(
      JSON.stringify([shape, ...fields.map(({ name, type }) => valueIn(attributes?.[name], type))]),
    )
    if (pause.isDue) await pause.take()
  }
  return records
}

/** Values of this size or more can't be stored. */
const ends: Partial<Record<FieldTypeName, number>> = {
  corvaneFieldTypeInteger: 2 ** 31,
  corvaneFieldTypeSmallInteger: 2 ** 15,
  corvaneFieldTypeSingle: 2 ** 128,
  corvaneFieldTypeDate: 8.64e15,
}

/** Invalid numbers and dates become null. */
function valueIn(value: unknown, type: FieldTypeName): unknown {
  if (value == null || type === 'corvaneFieldTypeString') return value ?? null
  const number = Number(value)
  return Math.abs(number) < (ends[type] ?? Infinity) ? number : null
}

/** A point without coordinates has no location. */
function isPlaced(geometry: GeometryJson | null | undefined): geometry is GeometryJson {
  return !!geometry && !('x' in geometry && !Number.isFinite(Number(geometry.x ?? 'NaN')))
}

/** The fields of features that come without a description. */
function fieldsIn(features: Feature[]) {
  const found = new Map<string, string>()
  for (const { attributes } of features) {
    for (const [name, value] of Object.entries(attributes ?? {})) {
      if (value === null || /^(objectid|fid)$/i.test(name)) continue
      if (typeof value !== 'number') found.set(name, 'corvaneFieldTypeString')
      else if (!found.has(name)) found.set(name, 'corvaneFieldTypeDouble')
    }
  }
  return [...found].map(([name, type]) => ({ name, type, alias: name }))
}

const longestName = 60

/**
 * Gives fields names that columns can have: unique, and not those of the key or the shape. Simple names are uppercase
 * until the result is finished, because statements use lowercase names for their own values.
 */
export function renamed(fields: Column[]): Column[] {
  const taken = new Set(['OBJECTID', 'SHAPE'])
  return fields.map((field) => {
    const given = field.outside ?? field.name
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these characters would end the statement
    let own = given.slice(0, longestName).replace(/[\0-\x1f]/g, '') || 'FIELD'
    while (Buffer.byteLength(own) > longestName) own = own.slice(0, -1)
    let outside = own
    for (let number = 1; taken.has(outside.toUpperCase()); number++) outside = `${own}_${number}`
    taken.add(outside.toUpperCase())
    return { ...field, name: /^\w+$/.test(outside) ? outside.toUpperCase() : outside, outside }
  })
}
