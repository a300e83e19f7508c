const earthRadius = 6378137
const halfWorld = Math.PI * earthRadius
/** The size of a pixel in meters, at 96 dots per inch. */
const metersPerDot = 0.0254 / 96

export const lastLevel = 18

/** The tiling scheme of all tiled services, as their descriptions contain it. */
const tileInfo = {
  rows: 256,
  cols: 256,
  dpi: 96,
  format: 'PNG',
  compressionQuality: 0,
  origin: { x: -halfWorld, y: halfWorld },
  spatialReference: { wkid: 102100, latestWkid: 3857 },
  lods: Array.from({ length: lastLevel + 1 }, (_, level) => {
    const resolution = (2 * halfWorld) / 256 / 2 ** level
    return { level, resolution, scale: resolution / metersPerDot }
  }),
}
export default tileInfo
