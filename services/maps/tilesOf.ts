import ServiceFault from '../ServiceFault'

/** How a service cuts the world into tiles. */
interface TileScheme {
  rows: number
  cols: number
  origin: { x: number; y: number }
  lods: { level: number; resolution: number }[]
}

export interface Tile {
  address: string
  /** In pixels of the picture. */
  place: [left: number, top: number, right: number, bottom: number]
}

const mostTiles = 1000

/** The tiles that a picture needs, of the level whose texts are as large as on the screen. */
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
  // Another server's scheme may hold anything, and lead round in circles.
  if (!(across > 0 && down > 0 && count <= mostTiles && [left, top].every(Number.isSafeInteger)))
    throw new ServiceFault(400, 'Its tiles are too small for this map.')
  const round = Math.round((-2 * origin.x) / across)
  const found: Tile[] = []
  for (let row = Math.max(0, top); origin.y - row * down > box[1]; row++) {
    for (let column = left; origin.x + column * across < box[2]; column++) {
      const x = (origin.x + column * across - box[0]) / pixel
      const y = (box[3] - origin.y + row * down) / pixel
      // Beyond the date line the world begins again.
      const within = round > 0 ? ((column % round) + round) % round : column
      found.push({
        address: addressOf(level, row, within),
        place: [x, y, x + across / pixel, y + down / pixel],
      })
    }
  }
  return found
}
