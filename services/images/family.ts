import { type Family, originOf, type Page } from '../Family'
import readPoint from '../geometry/readPoint'
import { readReference } from '../geometry/references'
import { currentVersion } from '../layers/describe'
import { type ServiceCall, serviceOperation } from '../layers/layerOperation'
import servicePage from '../layers/servicePage'
import encode from '../maps/encode'
import { projectBox, readView } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import draw from './draw'
import legend from './legend'
import population from './population'
import type Raster from './Raster'

const rasters: Record<NonNullable<ServiceCall['service']['raster']>, () => Raster> = { population }

/** All lands, for the page that describes the service. */
const overview = { bbox: '-170,-56,180,75', imageSR: '102100', size: '640,400' }

/** Image services: values on a grid, shown as a picture or told at a place. */
const family: Family = (server, context) => {
  const operation = (path: string, handler: (call: ServiceCall, raster: Raster) => unknown, page?: Page) =>
    serviceOperation(
      server,
      context,
      ['ImageServer'],
      path,
      (call) => handler(call, rasters[call.service.raster!]()),
      page,
    )

  operation('', ({ service }, raster) => describe(service, raster), servicePage)
  operation('/info/thumbnail', async ({ reply }, raster) => {
    const view = await readView(context.database, overview, 4326)
    return reply.type('image/png').send(await encode(draw(raster, view)))
  })
  operation('/legend', ({ service }) => legend(nameOf(service)))

  operation('/exportImage', async ({ request, reply, parameters }, raster) => {
    const view = await readView(context.database, parameters, 4326)
    if (!view.reference.geographic && !view.reference.webMercator)
      throw new ServiceFault(400, 'Pictures come in web Mercator or in longitude and latitude.')
    const type = /^jpe?g$/i.test(parameters.format ?? '') ? 'image/jpeg' : 'image/png'
    if (parameters.f === 'image') return reply.type(type).send(await encode(draw(raster, view), type))
    const [xmin, ymin, xmax, ymax] = view.box
    const { token, ...again } = { ...parameters, f: 'image' } as Record<string, string>
    return {
      href: `${originOf(request)}${request.url.split('?')[0]}?${new URLSearchParams(again)}`,
      width: view.width,
      height: view.height,
      extent: { xmin, ymin, xmax, ymax, spatialReference: view.reference.json },
      scale: 0,
    }
  })

  operation('/identify', async ({ parameters }, raster) => {
    const point = readPoint(parameters.geometry)
    const given = point.spatialReference ? JSON.stringify(point.spatialReference) : parameters.sr
    const reference = await readReference(context.database, given || '4326')
    const { x, y } = point
    const place = await projectBox(context.database, [x, y, x, y], reference.srid, 4326)
    const value = place && raster.at(place[0], place[1])
    return {
      objectId: 0,
      name: 'Pixel',
      value: value === undefined ? 'NoData' : String(Math.round(value * 100) / 100),
      location: { x, y, spatialReference: reference.json },
      properties: null,
      catalogItems: null,
    }
  })
}
export default family

function nameOf({ name }: ServiceCall['service']): string {
  return name.slice(name.lastIndexOf('/') + 1)
}

function describe(service: ServiceCall['service'], raster: Raster) {
  const { north, south, step, values } = raster
  const spatialReference = { wkid: 4326, latestWkid: 4326 }
  const extent = { xmin: -180, ymin: south, xmax: 180, ymax: north, spatialReference }
  let [sum, squares, largest] = [0, 0, 0]
  for (const value of values) {
    sum += value
    squares += value ** 2
    largest = Math.max(largest, value)
  }
  const mean = sum / values.length
  return {
    currentVersion,
    name: nameOf(service),
    serviceDescription: service.description,
    description: service.description,
    copyrightText: service.copyright ?? '',
    ...{ extent, initialExtent: extent, fullExtent: extent, spatialReference },
    ...{ pixelSizeX: step, pixelSizeY: step, pixelType: 'F32', bandCount: 1 },
    ...{ minValues: [0], maxValues: [largest], meanValues: [mean] },
    stdvValues: [Math.sqrt(squares / values.length - mean ** 2)],
    serviceDataType: 'corvaneImageServiceDataTypeGeneric',
    capabilities: 'Image,Metadata',
    ...{ minScale: 0, maxScale: 0, maxImageHeight: 4096, maxImageWidth: 4096 },
    ...{ hasRasterAttributeTable: false, hasMultidimensions: false, hasColormap: false },
    ...{ allowRasterFunction: false, rasterFunctionInfos: [], fields: [], objectIdField: null },
    ...{ defaultMosaicMethod: 'None', mosaicOperator: 'First', sortField: '', sortValue: '' },
  }
}
