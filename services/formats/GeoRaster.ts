import { writeArrayBuffer } from 'geotiff'

/** Values on a regular grid, row by row from the north. */
export default interface GeoRaster {
  values: ArrayLike<number>
  width: number
  height: number
  /** The northwest corner. */
  corner: [x: number, y: number]
  /** The width and height of a cell, in the units of the coordinate system. */
  cellSize: [x: number, y: number]
  wkid: number
  /** The value of cells without data. */
  noData?: number
}

export function writeRaster({ values, width, height, corner, cellSize, wkid, noData }: GeoRaster): Buffer {
  // The library takes seconds for a few million values, so it only writes the header and one of them.
  const single = new Float32Array(1)
  const header = writeArrayBuffer(single, {
    width,
    height,
    SamplesPerPixel: [1],
    BitsPerSample: [32],
    SampleFormat: [3],
    GTModelTypeGeoKey: 1,
    GTRasterTypeGeoKey: 1,
    ProjectedCSTypeGeoKey: wkid,
    ModelPixelScale: [...cellSize, 0],
    ModelTiepoint: [0, 0, 0, ...corner, 0],
    ...(noData !== undefined && { GDAL_NODATA: String(noData) }),
  })
  const bytes = Buffer.from(Float32Array.from(values).buffer)
  return Buffer.concat([Buffer.from(header).subarray(0, -single.byteLength), bytes.swap32()])
}

/** The value of the cell at a location. Undefined outside the grid, and for cells without data. */
export function valueAt(
  { values, width, height, corner, cellSize, noData }: GeoRaster,
  x: number,
  y: number,
) {
  const column = Math.floor((x - corner[0]) / cellSize[0])
  const row = Math.floor((corner[1] - y) / cellSize[1])
  if (!(column >= 0 && column < width && row >= 0 && row < height)) return
  const value = values[row * width + column]
  return value === noData || !Number.isFinite(value) ? undefined : value
}
