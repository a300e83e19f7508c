import type { Image } from '@napi-rs/canvas'
import tileAddress from '../../../rules/places/tileAddress'
import { readReference } from '../../geometry/references'
import tilesOf, { type Tile } from '../../maps/tilesOf'
import ServiceFault from '../../ServiceFault'
import type { TileInfo } from '../definition'
import { legendOf } from './mapService'
import type { Kind } from './Printable'

const atOnce = 12

/** Tiles of another server, from the level whose labels have the same size as on the screen. */
const tiles: Kind = async (layer, { database, reader, view, localeOptions }) => {
  const { url, token, templateUrl } = layer
  const isTiled = templateUrl ? layer.tileInfo : layer.layerType === 'OrluneTiledMapServiceLayer'
  if (!isTiled) return
  const description = templateUrl
    ? { tileInfo: layer.tileInfo, copyrightText: undefined }
    : await reader.json<{ tileInfo?: TileInfo; copyrightText?: string }>(url!, { token })
  const { tileInfo } = description
  if (!tileInfo?.lods?.length) throw new ServiceFault(400, 'Its server has no tiles.')
  const system = JSON.stringify(tileInfo.spatialReference ?? { wkid: 102100 })
  const { srid, webMercator } = await readReference(database, system, 'tileInfo')
  if (srid !== view.reference.srid && !(webMercator && view.reference.webMercator)) {
    throw new ServiceFault(400, 'Its tiles have a different spatial reference than the map.')
  }
  const wanted = tilesOf(tileInfo, view, (level, row, column) =>
    templateUrl
      ? tileAddress(templateUrl, tileInfo.lods, [level, row, column])
      : `${url}/tile/${level}/${row}/${column}`,
  )
  const pictures: [Tile, Image][] = []
  let reason: unknown
  const rest = wanted.values()
  await Promise.all(
    Array.from({ length: atOnce }, async () => {
      for (const tile of rest) {
        try {
          pictures.push([tile, await reader.picture(tile.address, { token })])
        } catch (error) {
          reason ??= error
        }
      }
    }),
  )
  // There may be no tiles at the edges of the service's area.
  if (reason && !pictures.length) throw reason
  return {
    source: description.copyrightText,
    ...(!templateUrl && { legend: () => legendOf(layer, reader, localeOptions) }),
    paint: (context) => {
      for (const [{ place }, picture] of pictures) {
        const [left, top, right, bottom] = place.map(Math.round)
        context.drawImage(picture, left, top, right - left, bottom - top)
      }
    },
  }
}
export default tiles
