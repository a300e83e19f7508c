import { createCanvas } from '@napi-rs/canvas'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { type Context, originOf } from '../Endpoints'
import type FileReader from '../formats/FileReader'
import type GeoRaster from '../formats/GeoRaster'
import { readSpatialReference } from '../geometry/references'
import { currentVersion } from '../layers/describe'
import boundsOf from '../maps/boundsOf'
import defaultRenderers from '../maps/defaultRenderers'
import type { DrawingInfo } from '../maps/drawing/types'
import encode from '../maps/encode'
import type Outputs from '../maps/Outputs'
import paintMap from '../maps/paintMap'
import prepareFeatures, { type FeatureLayer, pointsOf } from '../maps/prepareFeatures'
import { readView } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import visitorOf from '../visitorOf'
import type { Results } from './Jobs'
import type { FeatureSet, FileValue, Task } from './Task'

type Parameters = Record<string, string | undefined>

/** A result on a map: features, or a raster that the task has created. */
export interface ResultLayer extends FeatureLayer {
  raster?: GeoRaster
}

/** Reads and stores the files of results. */
export interface Files {
  outputs: Outputs
  reader: FileReader
}

/** The results of a job that can be shown on a map, from top to bottom in the order of the task's outputs. */
export async function layersIn(
  { outputs }: Task,
  results: Results,
  { outputs: storedFiles, reader }: Files,
  outputName?: string,
): Promise<ResultLayer[]> {
  const layers: ResultLayer[] = []
  for (const [name, { dataType, label, renderer }] of Object.entries(outputs)) {
    if (!results[name] || (outputName && name !== outputName)) continue
    if (dataType === 'GPFeatureRecordSetLayer') {
      const { features, geometryType = '', spatialReference } = results[name] as FeatureSet
      const drawingInfo: DrawingInfo = { renderer: renderer ?? defaultRenderers[geometryType] }
      layers.push({ name: label, geometryType, drawingInfo, features, spatialReference })
    } else if (dataType === 'GPRasterDataLayer') {
      const file = await storedFiles.find((results[name] as FileValue).url ?? '')
      if (!file) throw new ServiceFault(404, 'This result is no longer available.')
      const raster = await reader.readRaster({ name: label, data: file.data })
      layers.push({ name: label, features: [], spatialReference: { wkid: raster.wkid }, raster })
    }
  }
  return layers
}

/** Draws results like a map service: responds with the image itself, or with a record that contains its URL. */
export async function sendImage(
  { database }: Context,
  { outputs, reader }: Files,
  layers: ResultLayer[],
  { request, parameters, reply }: { request: FastifyRequest; parameters: Parameters; reply: FastifyReply },
) {
  if (!layers.length) throw new ServiceFault(400, 'This result has nothing to show on a map.')
  const view = await readView(
    database,
    parameters.bbox ? withParsedBox(parameters) : { ...parameters, ...fullView(layers, parameters) },
    102100,
  )
  const { layers: prepared, read } = await prepareFeatures(database, layers, view)
  const canvas = createCanvas(view.width, view.height)
  const context = canvas.getContext('2d')
  if (parameters.transparent?.toLowerCase() === 'false') {
    context.fillStyle = 'white'
    context.fillRect(0, 0, view.width, view.height)
  }
  for (const { raster } of layers) {
    if (!raster) continue
    const rasterCanvas = createCanvas(view.width, view.height)
    const pixels = rasterCanvas.getContext('2d').createImageData(view.width, view.height)
    pixels.data.set(await reader.paintRaster(raster, view))
    rasterCanvas.getContext('2d').putImageData(pixels, 0, 0)
    context.drawImage(rasterCanvas, 0, 0)
  }
  await paintMap(context, { view, layers: prepared }, read)
  const data = await encode(canvas)
  if (parameters.f === 'image') return reply.type('image/png').send(data)
  const [xmin, ymin, xmax, ymax] = view.box
  return {
    href: originOf(request) + (await outputs.add({ type: 'image/png', data, visitor: visitorOf(request) })),
    width: view.width,
    height: view.height,
    scale: view.scale,
    extent: { xmin, ymin, xmax, ymax, spatialReference: view.reference.json },
  }
}

/** A view of all results, for clients that don't specify one. A single point gets some surroundings, too. */
function fullView(layers: ResultLayer[], { size }: Parameters): Parameters {
  const { spatialReference = { wkid: 102100 } } = layers[0]
  const { xmin, ymin, xmax, ymax } = boundsOf(layers.flatMap(cornersOf))
  const isInDegrees = Math.max(Math.abs(xmin), Math.abs(xmax)) <= 360
  const longestSide = Math.max(xmax - xmin, ymax - ymin)
  const margin = longestSide / 20 || (isInDegrees ? 0.001 : 100)
  const pixelsOf = (length: number) => Math.ceil((400 * (length + 2 * margin)) / (longestSide + 2 * margin))
  return {
    // Fit the image to the results, so that clients that zoom to its extent see nothing else.
    size: size || `${pixelsOf(xmax - xmin)},${pixelsOf(ymax - ymin)}`,
    bbox: [xmin - margin, ymin - margin, xmax + margin, ymax + margin].join(),
    bboxSR: JSON.stringify(spatialReference),
  }
}

function cornersOf({ features, raster }: ResultLayer): number[][] {
  if (!raster) return features.flatMap(({ geometry }) => (geometry ? pointsOf(geometry) : []))
  const { corner, cellSize, width, height } = raster
  return [corner, [corner[0] + cellSize[0] * width, corner[1] - cellSize[1] * height]]
}

/** For single results, the box can also be an extent in JSON. */
function withParsedBox(parameters: Parameters): Parameters {
  if (!parameters.bbox?.trim().startsWith('{')) return parameters
  try {
    const { xmin, ymin, xmax, ymax, spatialReference } = JSON.parse(parameters.bbox)
    const referenceJson = spatialReference && JSON.stringify(spatialReference)
    return { bboxSR: referenceJson, ...parameters, bbox: [xmin, ymin, xmax, ymax].join() }
  } catch {
    throw new ServiceFault(400, 'The parameter "bbox" isn’t valid JSON.')
  }
}

/** Describes the map service with the results of a job. */
export async function describeMap({ database }: Context, layers: ResultLayer[]) {
  const { spatialReference = { wkid: 102100 } } = layers[0] ?? {}
  const { json, geographic } = await readSpatialReference(database, JSON.stringify(spatialReference))
  const extent = { ...boundsOf(layers.flatMap(cornersOf)), spatialReference: json }
  return {
    currentVersion,
    mapName: 'Results',
    layers: layers.map(({ name, geometryType, raster }, id) => ({
      id,
      name,
      geometryType,
      type: raster ? 'Raster Layer' : 'Feature Layer',
      parentLayerId: -1,
      subLayerIds: null,
      defaultVisibility: true,
      minScale: 0,
      maxScale: 0,
    })),
    tables: [],
    spatialReference: json,
    initialExtent: extent,
    fullExtent: extent,
    units: geographic ? 'corvaneDecimalDegrees' : 'corvaneMeters',
    singleFusedMapCache: false,
    supportsDynamicLayers: false,
    capabilities: 'Map',
    supportedImageFormatTypes: 'PNG32,PNG',
  }
}
