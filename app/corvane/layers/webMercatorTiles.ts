import Extent from '../geometry/Extent'
import TileInfo from './TileInfo'

const edge = 20037508.342787
const reference = { wkid: 102100 }

/** The extent of the world in the common tile scheme. */
export function webMercatorWorld(): Extent {
  return new Extent(-edge, -edge, edge, edge, reference)
}

/** The common tile scheme of web maps, from level `first` to level `last`. */
export function webMercatorTiles(first = 0, last = 19): TileInfo {
  return new TileInfo({
    origin: { x: -edge, y: edge },
    spatialReference: reference,
    lods: Array.from({ length: last - first + 1 }, (_, index) => {
      const level = first + index
      return { level, resolution: 156543.033928 / 2 ** level, scale: 591657527.591555 / 2 ** level }
    }),
  })
}
