import { writeArrayBuffer } from 'geotiff'

/** Values on an even grid, row by row from the north. */
export default interface GeoRaster {
  values: ArrayLike<number>
  width: number
  height: number
  /** The corner in the north-west. */
  corner: [x: number, y: number]
  /** Width and height of a cell, in the units of its reference system. */
  cell: [x: number, y: number]
  wkid: number
  /** What stands where no value is known. */
  none?: number
}

export function writeRaster({ values, width, height, corner, cell, wkid, none }: GeoRaster): Buffer {
  // The library takes seconds for a few million values: it writes the head and one of them.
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

/** The value of the cell at a place; nothing beyond the grid and where none is known. */
export function valueAt({ values, width, height, corner, cell, none }: GeoRaster, x: number, y: number) {
  const column = Math.floor((x - corner[0]) / cell[0])
  const row = Math.floor((corner[1] - y) / cell[1])
  if (!(column >= 0 && column < width && row >= 0 && row < height)) return
  const value = values[row * width + column]
  return value === none || !Number.isFinite(value) ? undefined : value
}
