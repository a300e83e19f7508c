import { writeArrayBuffer } from 'geotiff'

/** Values on a regular grid, row by row from the north. */
export default interface GeoRaster {
  values: ArrayLike<number>
  width: number
  height: number
  /** The northwest corner. */
  corner: [x: number, y: number]
  /** The width and height of a cell, in the units of the coordinate system. */
  cell: [x: number, y: number]
  wkid: number
  /** The value of cells without data. */
  none?: number
}

export function writeRaster({ values, width, height, corner, cell, wkid, none }: GeoRaster): Buffer {
  // The library takes seconds for a few million values, so it only writes the header and one of them.
  const one = new Float32Array(1)
  const head = writeArrayBuffer(one, {
    width,
    height,
    SamplesPerPixel: [1],
    BitsPerSample: [32],
    SampleFormat: [3],
    GTModelTypeGeoKey: 1,
    GTRasterTypeGeoKey: 1,
    ProjectedCSTypeGeoKey: wkid,
    ModelPixelScale: [...cell, 0],
    ModelTiepoint: [0, 0, 0, ...corner, 0],
    ...(none !== undefined && { GDAL_NODATA: String(none) }),
  })
  const all = Buffer.from(Float32Array.from(values).buffer)
  return Buffer.concat([Buffer.from(head).subarray(0, -one.byteLength), all.swap32()])
}

/** The value of the cell at a location. Undefined outside the grid, and for cells without data. */
export function valueAt({ values, width, height, corner, cell, none }: GeoRaster, x: number, y: number) {
  const column = Math.floor((x - corner[0]) / cell[0])
  const row = Math.floor((corner[1] - y) / cell[1])
  if (!(column >= 0 && column < width && row >= 0 && row < height)) return
  const value = values[row * width + column]
  return value === none || !Number.isFinite(value) ? undefined : value
}
