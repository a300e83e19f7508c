import { readReference } from '../../geometry/references'
import readURL from '../../readURL'
import type AnswerReader from '../AnswerReader'
import type { LayerJson } from '../definition'
import { bend, unbend } from './bend'
import type { Kind, LegendGroup } from './Printable'

const largest = 4096

const wms: Kind = async (layer, { database, reader, view }) => {
  if (layer.type !== 'WMS' || !layer.url) return
  const { version = '1.1.1', visibleLayers = [], url, format, token } = layer
  const { srid, webMercator, geographic } = view.reference
  const usual: LayerJson['reference'] = { wkid: webMercator ? 3857 : srid, isNorthFirst: geographic }
  const { wkid, name = wkid, isNorthFirst } = layer.reference ?? usual
  const reference = await readReference(database, String(wkid), 'reference')
  const isBent = reference.srid !== srid && !(reference.webMercator && webMercator)
  const bent = isBent ? await bend(database, view, reference) : null
  const [west, south, east, north] = bent?.box ?? view.box
  const isNew = version >= '1.3'
  // A WMS doesn't know the resolution of the paper. In an image with more pixels, its text and symbols would be tiny.
  const part = Math.min(1, 96 / view.dpi, largest / Math.max(view.width, view.height))
  const [width, height] = [view.width, view.height].map((side) => Math.max(1, Math.round(side * part)))
  const picture = await reader.picture(url, {
    SERVICE: 'WMS',
    REQUEST: 'GetMap',
    VERSION: version,
    STYLES: '',
    TRANSPARENT: 'TRUE',
    LAYERS: visibleLayers.join(),
    FORMAT: /^image\//.test(format ?? '') ? format : 'image/png',
    [isNew ? 'CRS' : 'SRS']: `EPSG:${name}`,
    // Version 1.3 uses the axis order of the coordinate system, often with north first.
    BBOX: (isNew && isNorthFirst ? [south, west, north, east] : [west, south, east, north]).join(),
    WIDTH: width,
    HEIGHT: height,
    token,
  })
  const map = bent ? unbend(picture, bent, width, height) : picture
  return {
    paint: (context) => context.drawImage(map, 0, 0, view.width, view.height),
    legend: () => legendOf(layer, reader),
  }
}
export default wms

/** The service's own legend images, which include the labels. */
async function legendOf(
  { legends = [], url, token }: LayerJson,
  reader: AnswerReader,
): Promise<LegendGroup[]> {
  const groups = legends.map(async ({ name, title = name, url: address }) => {
    const isOwn = readURL(address)?.origin === new URL(url!).origin
    const picture = await reader.picture(address, isOwn ? { token } : {}).catch(() => null)
    return picture ? [{ id: name, name: title, items: [{ label: '', picture }] }] : []
  })
  return (await Promise.all(groups)).flat()
}
