import ServiceFault from '../ServiceFault'

/** How a service divides the world into tiles. */
interface TileScheme {
  rows: number
  cols: number
  origin: { x: number; y: number }
  lods: { level: number; resolution: number }[]
}

export interface Tile {
  url: string
  /** In pixels of the image. */
  box: [left: number, top: number, right: number, bottom: number]
}

const maxTiles = 1000

/** The tiles that an image needs, from the level at which labels are as large as on the screen. */
export default function tilesOf(
  { lods, origin, rows, cols }: TileScheme,
  { box, width, dpi }: { box: number[]; width: number; dpi: number },
  urlOf: (level: number, row: number, column: number) => string,
): Tile[] {
  const pixelSize = (box[2] - box[0]) / width
  const screenPixelSize = (pixelSize * dpi) / 96
  const distance = ({ resolution }: { resolution: number }) =>
    Math.abs(Math.log(resolution / screenPixelSize))
  const { level, resolution } = lods.reduce((best, lod) => (distance(lod) < distance(best) ? lod : best))
  const [tileWidth, tileHeight] = [cols * resolution, rows * resolution]
  const [left, top] = [
    Math.floor((box[0] - origin.x) / tileWidth),
    Math.floor((origin.y - box[3]) / tileHeight),
  ]
  const count = ((box[2] - box[0]) / tileWidth + 1) * ((box[3] - box[1]) / tileHeight + 1)
  // The tiling scheme of another server can contain anything, and could cause an endless loop.
  if (!(tileWidth > 0 && tileHeight > 0 && count <= maxTiles && [left, top].every(Number.isSafeInteger)))
    throw new ServiceFault(400, 'Its tiles are too small for this map.')
  const columnsPerWorld = Math.round((-2 * origin.x) / tileWidth)
  const tiles: Tile[] = []
  for (let row = Math.max(0, top); origin.y - row * tileHeight > box[1]; row++) {
    for (let column = left; origin.x + column * tileWidth < box[2]; column++) {
      const x = (origin.x + column * tileWidth - box[0]) / pixelSize
      const y = (box[3] - origin.y + row * tileHeight) / pixelSize
      // The world repeats beyond the date line.
      const wrappedColumn =
        columnsPerWorld > 0 ? ((column % columnsPerWorld) + columnsPerWorld) % columnsPerWorld : column
      tiles.push({
        url: urlOf(level, row, wrappedColumn),
        box: [x, y, x + tileWidth / pixelSize, y + tileHeight / pixelSize],
      })
    }
  }
  return tiles
}
