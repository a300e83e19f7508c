import type Database from '../database/Database'
import { parametersOf, registerWriteOperation } from '../Endpoints'
import type { FileField, FileLayer } from '../formats/FileLayer'
import FileReader from '../formats/FileReader'
import type { GeoJson } from '../geometry/json'
import { parseGeometry, rowsOf } from '../geometry/Operation'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
import hasMoreThan from '../hasMoreThan'
import boundsOf from '../maps/boundsOf'
import defaultRenderers from '../maps/defaultRenderers'
import { pointsOf } from '../maps/prepareFeatures'
import ServiceFault from '../ServiceFault'
import type { Operation } from './Portal'

/** How to turn a file into features. Distances are in the units of `targetSR`. */
interface PublishOptions {
  name?: string
  targetSR?: object
  maxRecordCount?: number
  generalize?: boolean
  maxAllowableOffset?: number
  reducePrecision?: boolean
  numberOfDigitsAfterDecimal?: number
}

const fileTypes = ['shapefile', 'csv', 'geojson']
const maxRecords = 10_000
/** The limit for all coordinates of a layer together. */
const maxNumbers = 1_000_000

/** Turns a zipped shapefile, a CSV file, or a GeoJSON file into a feature collection, without storing it. */
const generate: Operation = (server, { context: { database } }) => {
  const reader = new FileReader()
  server.addHook('onClose', () => reader.close())
  registerWriteOperation(server, '/content/features/generate', async (request) => {
    const { filetype = 'shapefile', publishParameters } = parametersOf(request)
    const type = filetype.toLowerCase()
    if (!fileTypes.includes(type))
      throw new ServiceFault(
        400,
        `Files of the type "${filetype}" can't be read. The supported types are ${fileTypes.join(', ')}.`,
      )
    const file = request.uploads.find(({ field }) => field === 'file')
    if (!file) throw new ServiceFault(400, 'The "file" is missing.')
    // A table can start with the title "PK", too.
    const isZip = file.data.subarray(0, 2).toString() === 'PK' && file.data[2] < 8
    if (isZip !== (type === 'shapefile'))
      throw new ServiceFault(
        400,
        `"${file.name}" isn't a ${type === 'shapefile' ? 'zipped shapefile' : `${type} file`}.`,
      )
    const options = readPublishOptions(publishParameters)
    const layers = (await reader.readLayers(file, request.headers['accept-language'])).filter(
      ({ kind }) => kind,
    )
    if (!layers.length)
      throw new ServiceFault(400, `"${file.name}" has no locations, or they aren't in degrees.`)
    const maxCount = Math.min(options.maxRecordCount ?? maxRecords, maxRecords)
    const count = layers.reduce((sum, { features }) => sum + features.length, 0)
    if (count > maxCount)
      throw new ServiceFault(
        413,
        `"${file.name}" has ${count.toLocaleString('en')} features. The maximum is ${maxCount.toLocaleString('en')}.`,
      )
    const reference = await readSpatialReference(
      database,
      JSON.stringify(options.targetSR ?? { wkid: 4326 }),
      'targetSR',
    )
    const converted = []
    for (const layer of layers) converted.push(await convertLayer(database, layer, reference, options))
    return { featureCollection: { layers: converted } }
  })
}
export default generate

function tooDetailed(name: string): ServiceFault {
  return new ServiceFault(413, `"${name}" is too detailed. Generalize its shapes first.`)
}

function readPublishOptions(text: string | undefined): PublishOptions {
  let options: PublishOptions
  try {
    options = JSON.parse(text || '{}') ?? {}
  } catch {
    throw new ServiceFault(400, 'The parameter "publishParameters" isn’t valid JSON.')
  }
  for (const name of ['maxRecordCount', 'maxAllowableOffset', 'numberOfDigitsAfterDecimal'] as const) {
    const value = options[name] ?? 0
    if (!(typeof value === 'number' && value >= 0))
      throw new ServiceFault(400, `The publish parameter "${name}" must be a number of 0 or more.`)
  }
  return options
}

async function convertLayer(
  database: Database,
  layer: FileLayer,
  reference: SpatialReference,
  options: PublishOptions,
) {
  const kind = layer.kind!
  const shapes = layer.features.flatMap(({ geometry }) => geometry ?? [])
  const { generalize, maxAllowableOffset = 0, reducePrecision, numberOfDigitsAfterDecimal = 15 } = options
  const sourceReference = await referenceOf(database, layer)
  const geometryJson = JSON.stringify(
    reference.webMercator && sourceReference.geographic ? shapes.map(clampLatitudes) : shapes,
  )
  if (hasMoreThan(maxNumbers, ',', geometryJson)) throw tooDetailed(layer.name)
  const rows = await database.compute<{ geometry: string }>(
    `SELECT ST_AsGeoJSON(
        CASE WHEN $3::float8 > 0 THEN ST_SimplifyPreserveTopology(projected, $3::float8) ELSE projected END,
        $4::int, 0) AS geometry
    FROM (SELECT index, ST_Transform(ST_SetSRID(g, $5::int), $2::int) AS projected FROM ${rowsOf(1)} AS list) AS shapes
    ORDER BY index`,
    [
      geometryJson,
      reference.srid,
      generalize ? maxAllowableOffset : 0,
      reducePrecision ? Math.min(15, Math.round(numberOfDigitsAfterDecimal)) : 15,
      sourceReference.srid,
    ],
  )
  const geometries = rows.map(({ geometry }) => parseGeometry(geometry, kind))
  const remaining = geometries.values()
  const idField = findFreeIdField(layer.fields)
  const fields = [{ name: idField, type: 'corvaneFieldTypeOID', alias: idField }, ...layer.fields]
  const common = { geometryType: kind, spatialReference: reference.json }
  return {
    layerDefinition: {
      name: layer.name,
      type: 'Feature Layer',
      ...common,
      fields,
      objectIdField: idField,
      displayField: layer.fields.find(({ type }) => type === 'corvaneFieldTypeString')?.name ?? idField,
      drawingInfo: { renderer: defaultRenderers[kind] },
      extent: { ...boundsOf(geometries.flatMap(pointsOf)), spatialReference: reference.json },
    },
    featureSet: {
      ...common,
      features: layer.features.map(({ attributes, geometry }, index) => ({
        attributes: { [idField]: index + 1, ...attributes },
        geometry: geometry && { ...remaining.next().value, spatialReference: reference.json },
      })),
    },
  }
}

async function referenceOf(database: Database, { name, reference }: FileLayer): Promise<SpatialReference> {
  try {
    return await readSpatialReference(
      database,
      JSON.stringify(reference ? { wkt: reference } : { wkid: 4326 }),
    )
  } catch (error) {
    if (!(error instanceof ServiceFault)) throw error
    const message = `The shapefile "${name}" has an unknown spatial reference.`
    throw new ServiceFault(400, message, [String(reference).slice(0, 200)])
  }
}

/** The northern edge of web Mercator maps. The poles would be infinitely far away. */
const maxLatitude = 85.0511287798066

function clampLatitudes({ type, coordinates }: GeoJson): GeoJson {
  const clamp = (part: unknown): unknown =>
    Array.isArray(part) && typeof part[0] === 'number'
      ? [part[0], Math.max(-maxLatitude, Math.min(maxLatitude, part[1]))]
      : (part as unknown[]).map(clamp)
  return { type, coordinates: clamp(coordinates) }
}

function findFreeIdField(fields: FileField[]): string {
  const isTaken = (name: string) => fields.some((field) => field.name.toUpperCase() === name)
  let name = 'OBJECTID'
  for (let number = 1; isTaken(name); number++) name = `OBJECTID_${number}`
  return name
}
