import tileInfo from '../maps/tileInfo'

/** Tiles of closer levels would show no more detail. */
export const finestLevel = 16

/** Vector tiles are twice as wide as image tiles, so their levels are one lower. */
const vectorTileInfo = {
  ...tileInfo,
  rows: 512,
  cols: 512,
  format: 'pbf',
  lods: tileInfo.lods.slice(1).map((lod) => ({ ...lod, level: lod.level - 1 })),
}
export default vectorTileInfo
