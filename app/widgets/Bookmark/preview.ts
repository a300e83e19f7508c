import Extent from 'corvane/geometry/Extent'
import { isLoaded } from 'corvane/geometry/projection'
import { worldWidth } from 'corvane/geometry/worlds'
import { loadImage } from 'corvane/layers/images'
import type TiledMapServiceLayer from 'corvane/layers/TiledMapServiceLayer'
import type CorvaneMap from 'corvane/map'
import { convertExtent } from 'corvane/map/reproject'
import type { Bookmark } from './bookmarks'

/** Creates tiles of the map's lowest layer that show a bookmark in a box of this size. Empty if the layer has none. */
export default function preview(
  map: CorvaneMap,
  { extent: json }: Bookmark,
  { width, height }: { width: number; height: number },
): HTMLImageElement[] {
  const layer = map.getLayer(map.layerIds[0] ?? '') as TiledMapServiceLayer | undefined
  if (!json || !layer?.tileInfo || !('getTileUrl' in layer)) return []
  const { origin, cols, rows, lods, spatialReference } = layer.tileInfo
  const storedExtent = new Extent({ ...json, spatialReference: json.spatialReference ?? { wkid: 4326 } })
  if (!isLoaded(storedExtent.spatialReference) || !isLoaded(spatialReference)) return []
  const extent = convertExtent(storedExtent, spatialReference)
  const resolution = Math.max(extent.getWidth() / width, extent.getHeight() / height)
  if (!(resolution > 0)) return []
  const getDeviation = (other: number) => Math.abs(Math.log(other / resolution))
  const level = lods.reduce((best, lod) =>
    getDeviation(lod.resolution) < getDeviation(best.resolution) ? lod : best,
  )

  const scale = level.resolution / resolution
  const { x, y } = extent.getCenter()
  // The top left corner of the box, in pixels of this level.
  const left = (x - origin.x) / level.resolution - width / 2 / scale
  const top = (origin.y - y) / level.resolution - height / 2 / scale
  const getTileIndexes = (from: number, length: number, size: number) =>
    Array.from(
      { length: Math.floor((from + length / scale) / size) - Math.floor(from / size) + 1 },
      (_, index) => Math.floor(from / size) + index,
    )
  // Beyond the date line, the tiles repeat.
  const worldColumns = Math.round(worldWidth(spatialReference) / level.resolution / cols)
  const wrapColumn = (column: number) =>
    worldColumns ? ((column % worldColumns) + worldColumns) % worldColumns : column
  return getTileIndexes(top, height, rows).flatMap((row) =>
    getTileIndexes(left, width, cols).map((column) => {
      const image = Object.assign(new Image(), { alt: '', draggable: false })
      Object.assign(image.style, {
        left: `${(column * cols - left) * scale}px`,
        top: `${(row * rows - top) * scale}px`,
        // Slightly larger, to hide gaps between the tiles.
        width: `${cols * scale + 0.5}px`,
        height: `${rows * scale + 0.5}px`,
      })
      image.addEventListener('error', () => image.remove())
      loadImage(image, layer.getTileUrl(level.level, row, wrapColumn(column)))
      return image
    }),
  )
}
