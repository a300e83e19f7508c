import type { LayerEntry } from '../catalog/types'
import type { Context } from '../Endpoints'
import extentsOf from '../layers/extentsOf'
import {
  type Kind,
  registerLayerOperation,
  registerServiceOperation,
  type ServiceCall,
} from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'
import drawBasemap from './basemap/drawBasemap'
import encode from './encode'
import type MapServices from './MapServices'
import paintMap from './paintMap'
import { type Box, projectBox, viewOf } from './readMap'
import createReader from './readRecords'
import selectLayers from './selectLayers'

const [width, height] = [640, 400]
const dpi = 96
const path = '/info/thumbnail'
const kinds: Kind[] = ['MapServer', 'FeatureServer']

/** A small map of a service or a layer with all its data, for the page that describes it. */
export default function registerOverview(services: MapServices) {
  const { context, server } = services
  registerServiceOperation(server, context, kinds, path, (call) => sendOverview(services, call))
  registerLayerOperation(server, context, kinds, path, (call) => sendOverview(services, call, call.layer))
}

async function sendOverview(services: MapServices, { service, reply }: ServiceCall, layer?: LayerEntry) {
  const { context, tiles } = services
  const view = viewOf(
    await boxOf(context, service, layer),
    await getMercatorReference(context),
    width,
    height,
    dpi,
  )
  const canvas = await drawBasemap(view, service.tileStyle ?? 'light', tiles)
  if (!service.tileStyle) {
    const layers = selectLayers(service, layer ? { layers: `show:${layer.id}` } : {}, view.scale)
    await paintMap(canvas.getContext('2d'), { view, layers }, createReader(context.database))
  }
  return reply
    .type('image/png')
    .header('cache-control', 'max-age=60')
    .send(await encode(canvas))
}

function getMercatorReference({ database }: Context) {
  return extentsOf(database).getReference({ name: '', description: '', kinds: [], layers: [] })
}

/** A box around all data with a margin, in the shape of the image. Layers only visible close up show their center. */
async function boxOf(
  { database }: Context,
  service: ServiceCall['service'],
  layer: LayerEntry | undefined,
): Promise<Box> {
  const extents = extentsOf(database)
  const { srid } = await extents.getReference(service)
  const extent = layer
    ? await extents.getLayerExtent(service, layer)
    : await extents.getServiceExtent(service)
  if (!extent) throw new ServiceFault(404, 'There is nothing to draw.')
  const dataBox: Box = service.fullExtent ?? [extent.xmin, extent.ymin, extent.xmax, extent.ymax]
  const box = await projectBox(database, dataBox, srid, 3857)
  if (!box) throw new ServiceFault(404, 'There is nothing to draw.')
  const [x, y] = [(box[0] + box[2]) / 2, (box[1] + box[3]) / 2]
  const fullWidth = Math.max(box[2] - box[0], ((box[3] - box[1]) * width) / height, 500) * 1.08
  const maxWidth = layer?.minScale ? (layer.minScale * width * 0.0254) / dpi : Infinity
  const halfWidth = Math.min(fullWidth, maxWidth) / 2
  return [x - halfWidth, y - (halfWidth * height) / width, x + halfWidth, y + (halfWidth * height) / width]
}
