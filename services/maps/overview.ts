import type { LayerEntry } from '../catalog/types'
import type { Context } from '../Endpoints'
import extentsOf from '../layers/extentsOf'
import { type Kind, layerOperation, type ServiceCall, serviceOperation } from '../layers/layerOperation'
import ServiceFault from '../ServiceFault'
import drawGround from './basemap/drawGround'
import chooseLayers from './chooseLayers'
import encode from './encode'
import type MapServices from './MapServices'
import paintMap from './paintMap'
import { type Box, projectBox, viewOf } from './readMap'
import createReader from './readRecords'

const [width, height] = [640, 400]
const dpi = 96
const path = '/info/thumbnail'
const kinds: Kind[] = ['MapServer', 'FeatureServer']

/** A small map of a service or a layer with all its data, for the page that describes it. */
export default function registerOverview(services: MapServices) {
  const { context, server } = services
  serviceOperation(server, context, kinds, path, (call) => send(services, call))
  layerOperation(server, context, kinds, path, (call) => send(services, call, call.layer))
}

async function send(services: MapServices, { service, reply }: ServiceCall, layer?: LayerEntry) {
  const { context, tiles } = services
  const view = viewOf(await boxOf(context, service, layer), await mercator(context), width, height, dpi)
  const canvas = await drawGround(view, service.tiled ?? 'light', tiles)
  if (!service.tiled) {
    const layers = chooseLayers(service, layer ? { layers: `show:${layer.id}` } : {}, view.scale)
    await paintMap(canvas.getContext('2d'), { view, layers }, createReader(context.database))
  }
  return reply
    .type('image/png')
    .header('cache-control', 'max-age=60')
    .send(await encode(canvas))
}

function mercator({ database }: Context) {
  return extentsOf(database).reference({ name: '', description: '', kinds: [], layers: [] })
}

/** A box around all data with a margin, in the shape of the image. Layers only visible close up show their center. */
async function boxOf(
  { database }: Context,
  service: ServiceCall['service'],
  layer: LayerEntry | undefined,
): Promise<Box> {
  const extents = extentsOf(database)
  const { srid } = await extents.reference(service)
  const extent = layer ? await extents.layer(service, layer) : await extents.service(service)
  if (!extent) throw new ServiceFault(404, 'There is nothing to draw.')
  const given: Box = service.fullExtent ?? [extent.xmin, extent.ymin, extent.xmax, extent.ymax]
  const box = await projectBox(database, given, srid, 3857)
  if (!box) throw new ServiceFault(404, 'There is nothing to draw.')
  const [x, y] = [(box[0] + box[2]) / 2, (box[1] + box[3]) / 2]
  const whole = Math.max(box[2] - box[0], ((box[3] - box[1]) * width) / height, 500) * 1.08
  const nearest = layer?.minScale ? (layer.minScale * width * 0.0254) / dpi : Infinity
  const half = Math.min(whole, nearest) / 2
  return [x - half, y - (half * height) / width, x + half, y + (half * height) / width]
}
