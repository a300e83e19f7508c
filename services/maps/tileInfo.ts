const radius = 6378137
const edge = Math.PI * radius
/** The size of a pixel in meters, at 96 dots per inch. */
const metresOfDot = 0.0254 / 96

export const lastLevel = 18

/** The tiling scheme of all tiled services, as their descriptions contain it. */
const tileInfo = {
  rows: 256,
  cols: 256,
  dpi: 96,
  format: 'PNG',
  compressionQuality: 0,
  origin: { x: -edge, y: edge },
  spatialReference: { wkid: 102100, latestWkid: 3857 },
  lods: Array.from({ length: lastLevel + 1 }, (_, level) => {
    const resolution = (2 * edge) / 256 / 2 ** level
    return { level, resolution, scale: resolution / metresOfDot }
  }),
}
export default tileInfo
