import ServiceFault from '../ServiceFault'

/** How a service divides the world into tiles. */
interface TileScheme {
  rows: number
  cols: number
  origin: { x: number; y: number }
  lods: { level: number; resolution: number }[]
}

export interface Tile {
  address: string
  /** In pixels of the image. */
  place: [left: number, top: number, right: number, bottom: number]
}

const mostTiles = 1000

/** The tiles that an image needs, from the level at which labels are as large as on the screen. */
export default function tilesOf(
  { lods, origin, rows, cols }: TileScheme,
  { box, width, dpi }: { box: number[]; width: number; dpi: number },
  addressOf: (level: number, row: number, column: number) => string,
): Tile[] {
  const pixel = (box[2] - box[0]) / width
  const screen = (pixel * dpi) / 96
  const distance = ({ resolution }: { resolution: number }) => Math.abs(Math.log(resolution / screen))
  const { level, resolution } = lods.reduce((best, lod) => (distance(lod) < distance(best) ? lod : best))
  const [across, down] = [cols * resolution, rows * resolution]
  const [left, top] = [Math.floor((box[0] - origin.x) / across), Math.floor((origin.y - box[3]) / down)]
  const count = ((box[2] - box[0]) / across + 1) * ((box[3] - box[1]) / down + 1)
  // The tiling scheme of another server can contain anything, and could cause an endless loop.
  if (!(across > 0 && down > 0 && count <= mostTiles && [left, top].every(Number.isSafeInteger)))
    throw new ServiceFault(400, 'Its tiles are too small for this map.')
  const round = Math.round((-2 * origin.x) / across)
  const found: Tile[] = []
  for (let row = Math.max(0, top); origin.y - row * down > box[1]; row++) {
    for (let column = left; origin.x + column * across < box[2]; column++) {
      const x = (origin.x + column * across - box[0]) / pixel
      const y = (box[3] - origin.y + row * down) / pixel
      // The world repeats beyond the date line.
      const within = round > 0 ? ((column % round) + round) % round : column
      found.push({
        address: addressOf(level, row, within),
        place: [x, y, x + across / pixel, y + down / pixel],
      })
    }
  }
  return found
}
