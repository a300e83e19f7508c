import type { Image } from '@napi-rs/canvas'
import tileUrl from '../../../rules/places/tileUrl'
import { readSpatialReference } from '../../geometry/references'
import tilesOf, { type Tile } from '../../maps/tilesOf'
import ServiceFault from '../../ServiceFault'
import type { TileInfo } from '../definition'
import { legendOf } from './mapService'
import type { PrepareLayer } from './Printable'

const parallelRequests = 12

/** Tiles of another server, from the level whose labels have the same size as on the screen. */
const tiles: PrepareLayer = async (layer, { database, reader, view, localeOptions }) => {
  const { url, token, templateUrl } = layer
  const isTiled = templateUrl ? layer.tileInfo : layer.layerType === 'OrluneTiledMapServiceLayer'
  if (!isTiled) return
  const description = templateUrl
    ? { tileInfo: layer.tileInfo, copyrightText: undefined }
    : await reader.json<{ tileInfo?: TileInfo; copyrightText?: string }>(url!, { token })
  const { tileInfo } = description
  if (!tileInfo?.lods?.length) throw new ServiceFault(400, 'Its server has no tiles.')
  const referenceJson = JSON.stringify(tileInfo.spatialReference ?? { wkid: 102100 })
  const { srid, webMercator } = await readSpatialReference(database, referenceJson, 'tileInfo')
  if (srid !== view.reference.srid && !(webMercator && view.reference.webMercator)) {
    throw new ServiceFault(400, 'Its tiles have a different spatial reference than the map.')
  }
  const neededTiles = tilesOf(tileInfo, view, (level, row, column) =>
    templateUrl
      ? tileUrl(templateUrl, tileInfo.lods, [level, row, column])
      : `${url}/tile/${level}/${row}/${column}`,
  )
  const images: [Tile, Image][] = []
  let firstError: unknown
  const queue = neededTiles.values()
  await Promise.all(
    Array.from({ length: parallelRequests }, async () => {
      for (const tile of queue) {
        try {
          images.push([tile, await reader.readImage(tile.url, { token })])
        } catch (error) {
          firstError ??= error
        }
      }
    }),
  )
  // There may be no tiles at the edges of the service's area.
  if (firstError && !images.length) throw firstError
  return {
    source: description.copyrightText,
    ...(!templateUrl && { legend: () => legendOf(layer, reader, localeOptions) }),
    paint: (context) => {
      for (const [{ box }, image] of images) {
        const [left, top, right, bottom] = box.map(Math.round)
        context.drawImage(image, left, top, right - left, bottom - top)
      }
    },
  }
}
export default tiles
