import tileInfo from '../maps/tileInfo'

/** Tiles of closer levels would show no more than these. */
export const finestLevel = 16

/** Vector tiles have twice the side of pictures, so each level is one less. */
const vectorTileInfo = {
  ...tileInfo,
  rows: 512,
  cols: 512,
  format: 'pbf',
  lods: tileInfo.lods.slice(1).map((lod) => ({ ...lod, level: lod.level - 1 })),
}
export default vectorTileInfo
