import { readSpatialReference } from '../../geometry/references'
import readURL from '../../readURL'
import type { LayerJson } from '../definition'
import type ResponseReader from '../ResponseReader'
import type { LegendGroup, PrepareLayer } from './Printable'
import { projectView, reprojectImage } from './projectView'

const maxImageSize = 4096

const wms: PrepareLayer = async (layer, { database, reader, view }) => {
  if (layer.type !== 'WMS' || !layer.url) return
  const { version = '1.1.1', visibleLayers = [], url, format, token } = layer
  const { srid, webMercator, geographic } = view.reference
  const defaultReference: LayerJson['reference'] = {
    wkid: webMercator ? 3857 : srid,
    isNorthFirst: geographic,
  }
  const { wkid, name = wkid, isNorthFirst } = layer.reference ?? defaultReference
  const reference = await readSpatialReference(database, String(wkid), 'reference')
  const needsReprojection = reference.srid !== srid && !(reference.webMercator && webMercator)
  const projected = needsReprojection ? await projectView(database, view, reference) : null
  const [west, south, east, north] = projected?.box ?? view.box
  const isVersion13 = version >= '1.3'
  // A WMS doesn't know the resolution of the paper. In an image with more pixels, its text and symbols would be tiny.
  const factor = Math.min(1, 96 / view.dpi, maxImageSize / Math.max(view.width, view.height))
  const [width, height] = [view.width, view.height].map((side) => Math.max(1, Math.round(side * factor)))
  const image = await reader.readImage(url, {
    SERVICE: 'WMS',
    REQUEST: 'GetMap',
    VERSION: version,
    STYLES: '',
    TRANSPARENT: 'TRUE',
    LAYERS: visibleLayers.join(),
    FORMAT: /^image\//.test(format ?? '') ? format : 'image/png',
    [isVersion13 ? 'CRS' : 'SRS']: `EPSG:${name}`,
    // Version 1.3 uses the axis order of the coordinate system, often with north first.
    BBOX: (isVersion13 && isNorthFirst ? [south, west, north, east] : [west, south, east, north]).join(),
    WIDTH: width,
    HEIGHT: height,
    token,
  })
  const map = projected ? reprojectImage(image, projected, width, height) : image
  return {
    paint: (context) => context.drawImage(map, 0, 0, view.width, view.height),
    legend: () => legendOf(layer, reader),
  }
}
export default wms

/** The service's own legend images, which include the labels. */
async function legendOf(
  { legends = [], url, token }: LayerJson,
  reader: ResponseReader,
): Promise<LegendGroup[]> {
  const groups = legends.map(async ({ name, title = name, url: legendUrl }) => {
    const isSameOrigin = readURL(legendUrl)?.origin === new URL(url!).origin
    const image = await reader.readImage(legendUrl, isSameOrigin ? { token } : {}).catch(() => null)
    return image ? [{ id: name, name: title, items: [{ label: '', image }] }] : []
  })
  return (await Promise.all(groups)).flat()
}
