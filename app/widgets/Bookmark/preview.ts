import Extent from 'corvane/geometry/Extent'
import { isLoaded } from 'corvane/geometry/projection'
import { worldWidth } from 'corvane/geometry/worlds'
import { loadPicture } from 'corvane/layers/pictures'
import type TiledMapServiceLayer from 'corvane/layers/TiledMapServiceLayer'
import type CorvaneMap from 'corvane/map'
import { inReference } from 'corvane/map/inReference'
import type { Bookmark } from './bookmarks'

/** Shows a bookmark with tiles of the map's lowest layer, in a box of this size in pixels. Empty if it has no tiles. */
export default function preview(
  map: CorvaneMap,
  { extent: json }: Bookmark,
  { width, height }: { width: number; height: number },
): HTMLImageElement[] {
  const layer = map.getLayer(map.layerIds[0] ?? '') as TiledMapServiceLayer | undefined
  if (!json || !layer?.tileInfo || !('getTileUrl' in layer)) return []
  const { origin, cols, rows, lods, spatialReference } = layer.tileInfo
  const given = new Extent({ ...json, spatialReference: json.spatialReference ?? { wkid: 4326 } })
  if (!isLoaded(given.spatialReference) || !isLoaded(spatialReference)) return []
  const extent = inReference(given, spatialReference)
  const resolution = Math.max(extent.getWidth() / width, extent.getHeight() / height)
  if (!(resolution > 0)) return []
  const away = (other: number) => Math.abs(Math.log(other / resolution))
  const level = lods.reduce((best, lod) => (away(lod.resolution) < away(best.resolution) ? lod : best))

  const scale = level.resolution / resolution
  const { x, y } = extent.getCenter()
  // The top left corner of the box, in pixels of this level.
  const left = (x - origin.x) / level.resolution - width / 2 / scale
  const top = (origin.y - y) / level.resolution - height / 2 / scale
  const count = (from: number, length: number, size: number) =>
    Array.from(
      { length: Math.floor((from + length / scale) / size) - Math.floor(from / size) + 1 },
      (_, index) => Math.floor(from / size) + index,
    )
  // Beyond the date line, the tiles repeat.
  const around = Math.round(worldWidth(spatialReference) / level.resolution / cols)
  const inWorld = (column: number) => (around ? ((column % around) + around) % around : column)
  return count(top, height, rows).flatMap((row) =>
    count(left, width, cols).map((column) => {
      const image = Object.assign(new Image(), { alt: '', draggable: false })
      Object.assign(image.style, {
        left: `${(column * cols - left) * scale}px`,
        top: `${(row * rows - top) * scale}px`,
        // Slightly larger, to hide gaps between the tiles.
        width: `${cols * scale + 0.5}px`,
        height: `${rows * scale + 0.5}px`,
      })
      image.addEventListener('error', () => image.remove())
      loadPicture(image, layer.getTileUrl(level.level, row, inWorld(column)))
      return image
    }),
  )
}
