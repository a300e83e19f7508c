import type { Kind } from './Printable'

const largest = 4096

const wms: Kind = async (layer, { reader, view }) => {
  if (layer.type !== 'WMS' || !layer.url) return
  const { version = '1.1.1', visibleLayers = [], url, format } = layer
  const { srid, webMercator, geographic } = view.reference
  const isNew = version >= '1.3'
  const [west, south, east, north] = view.box
  const part = Math.min(1, largest / Math.max(view.width, view.height))
  const picture = await reader.picture(url, {
    ...{ SERVICE: 'WMS', REQUEST: 'GetMap', VERSION: version, STYLES: '', TRANSPARENT: 'TRUE' },
    LAYERS: visibleLayers.join(),
    FORMAT: /^image\//.test(format ?? '') ? format : 'image/png',
    [isNew ? 'CRS' : 'SRS']: `EPSG:${webMercator ? 3857 : srid}`,
    // The newer version writes the latitude first.
    BBOX: (isNew && geographic ? [south, west, north, east] : view.box).join(),
    WIDTH: Math.round(view.width * part),
    HEIGHT: Math.round(view.height * part),
    token: layer.token,
  })
  return { paint: (context) => context.drawImage(picture, 0, 0, view.width, view.height) }
}
export default wms
