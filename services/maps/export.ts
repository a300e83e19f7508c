import { originOf } from '../Endpoints'
import { readTime } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import visitorOf from '../visitorOf'
import drawBasemap from './basemap/drawBasemap'
import encode, { type ImageType } from './encode'
import type MapServices from './MapServices'
import readLocaleOptions from './readLocaleOptions'
import { readView } from './readMap'
import selectLayers from './selectLayers'

/** Draws the layers of a service as one image. */
export default function registerExport(services: MapServices) {
  services.registerOperation('/export', async ({ service, request, reply, parameters }) => {
    const view = await readView(services.context.database, parameters, service.wkid ?? 102100)
    const layers = selectLayers(service, parameters, view.scale)
    const type = typeOf(parameters.format)
    const transparent = parameters.transparent?.toLowerCase() === 'true' && type === 'image/png'
    const time = parameters.time?.trim() ? readTime(parameters.time) : undefined
    const localeOptions = readLocaleOptions({ language: parameters.locale, timeZone: parameters.timeZone })
    const background = transparent ? undefined : 'white'
    const data =
      service.tileStyle && view.reference.webMercator
        ? await encode(await drawBasemap(view, service.tileStyle, services.tiles), type)
        : await services.images.draw({ view, layers, time, localeOptions }, type, background)
    if (parameters.f === 'image') return reply.type(type).send(data)
    const [xmin, ymin, xmax, ymax] = view.box
    return {
      href: originOf(request) + (await services.outputs.add({ type, data, visitor: visitorOf(request) })),
      width: view.width,
      height: view.height,
      extent: { xmin, ymin, xmax, ymax, spatialReference: view.reference.json },
      scale: view.scale,
    }
  })
}

function typeOf(format = 'png'): ImageType {
  const name = format.toLowerCase()
  if (/^png(8|24|32)?$/.test(name)) return 'image/png'
  if (/^jpe?g$/.test(name)) return 'image/jpeg'
  throw new ServiceFault(400, `Images are available as png or jpg, not as "${format}".`)
}
