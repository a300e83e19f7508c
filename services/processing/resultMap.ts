import type { FastifyReply } from 'fastify'
import { fill, line, marker, simple } from '../catalog/symbols'
import type { Context } from '../Family'
import { readReference } from '../geometry/references'
import { currentVersion } from '../layers/describe'
import type { DrawingInfo, Renderer } from '../maps/drawing/types'
import drawMap from '../maps/drawMap'
import encode from '../maps/encode'
import type Outputs from '../maps/Outputs'
import placeFeatures, { type FeatureLayer, pointsOf } from '../maps/placeFeatures'
import { readView } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type { Results } from './Jobs'
import type { FeatureSet, Task } from './Task'

type Parameters = Record<string, string | undefined>

/** What of a job's results lies on a map, the bottom one first, as their task lists them. */
export function layersIn({ outputs }: Task, results: Results, only?: string): FeatureLayer[] {
  return Object.entries(outputs)
    .filter(([name, { dataType }]) => dataType === 'GPFeatureRecordSetLayer' && (!only || name === only))
    .filter(([name]) => results[name])
    .map(([name, { label, renderer }]) => {
      const { features, geometryType = '', spatialReference } = results[name] as FeatureSet
      const drawingInfo: DrawingInfo = { renderer: renderer ?? (usual[geometryType] as Renderer) }
      return { name: label, geometryType, drawingInfo, features, spatialReference }
    })
}

const outline = [120, 60, 10, 255] as const
const usual: Record<string, object> = {
  corvaneGeometryPoint: simple(marker([214, 89, 18, 255], 8)),
  corvaneGeometryMultipoint: simple(marker([214, 89, 18, 255], 8)),
  corvaneGeometryPolyline: simple(line([214, 89, 18, 255], 2)),
  corvaneGeometryPolygon: simple(fill([214, 89, 18, 90], [...outline], 1)),
}

/** Draws results as a map service does: as the picture itself, or as a record that names it. */
export async function sendPicture(
  { database }: Context,
  outputs: Outputs,
  layers: FeatureLayer[],
  { origin, parameters, reply }: { origin: string; parameters: Parameters; reply: FastifyReply },
) {
  if (!layers.length) throw new ServiceFault(400, 'Nothing of this result lies on a map.')
  const view = await readView(database, withPlainBox(parameters, layers), 102100)
  const { layers: placed, read } = await placeFeatures(database, layers, view)
  const isTransparent = parameters.transparent?.toLowerCase() !== 'false'
  const background = isTransparent ? undefined : 'white'
  const data = await encode(await drawMap({ view, layers: placed, background }, read))
  if (parameters.f === 'image') return reply.type('image/png').send(data)
  const [xmin, ymin, xmax, ymax] = view.box
  return {
    href: origin + outputs.add({ type: 'image/png', data }),
    ...{ width: view.width, height: view.height, scale: view.scale },
    extent: { xmin, ymin, xmax, ymax, spatialReference: view.reference.json },
  }
}

/** Where results are asked for alone, their box may be an extent in JSON; without one, all that was found shows. */
function withPlainBox(parameters: Parameters, layers: FeatureLayer[]): Parameters {
  if (!parameters.bbox) {
    const { xmin, ymin, xmax, ymax } = boundsOf(layers)
    const { spatialReference } = layers[0]
    const bboxSR = spatialReference && JSON.stringify(spatialReference)
    return { ...parameters, bbox: [xmin, ymin, xmax, ymax].join(), bboxSR }
  }
  if (!parameters.bbox.trim().startsWith('{')) return parameters
  try {
    const { xmin, ymin, xmax, ymax, spatialReference } = JSON.parse(parameters.bbox)
    const system = spatialReference && JSON.stringify(spatialReference)
    return { bboxSR: system, ...parameters, bbox: [xmin, ymin, xmax, ymax].join() }
  } catch {
    throw new ServiceFault(400, 'The parameter "bbox" is no valid JSON.')
  }
}

/** The map service of one job's results. */
export async function describeMap({ database }: Context, layers: FeatureLayer[]) {
  const { spatialReference = { wkid: 102100 } } = layers[0] ?? {}
  const { json, geographic } = await readReference(database, JSON.stringify(spatialReference))
  const extent = { ...boundsOf(layers), spatialReference: json }
  return {
    currentVersion,
    mapName: 'Results',
    layers: layers.map(({ name, geometryType }, id) => ({
      ...{ id, name, geometryType, parentLayerId: -1, subLayerIds: null, defaultVisibility: true },
      ...{ minScale: 0, maxScale: 0 },
    })),
    tables: [],
    spatialReference: json,
    ...{ initialExtent: extent, fullExtent: extent },
    units: geographic ? 'corvaneDecimalDegrees' : 'corvaneMeters',
    ...{ singleFusedMapCache: false, supportsDynamicLayers: false, capabilities: 'Map' },
    supportedImageFormatTypes: 'PNG32,PNG',
  }
}

function boundsOf(layers: FeatureLayer[]) {
  const bounds = { xmin: Infinity, ymin: Infinity, xmax: -Infinity, ymax: -Infinity }
  for (const { geometry } of layers.flatMap(({ features }) => features)) {
    for (const [x, y] of geometry ? pointsOf(geometry) : []) {
      bounds.xmin = Math.min(bounds.xmin, x)
      bounds.ymin = Math.min(bounds.ymin, y)
      bounds.xmax = Math.max(bounds.xmax, x)
      bounds.ymax = Math.max(bounds.ymax, y)
    }
  }
  return Number.isFinite(bounds.xmin) ? bounds : { xmin: -2e7, ymin: -2e7, xmax: 2e7, ymax: 2e7 }
}
