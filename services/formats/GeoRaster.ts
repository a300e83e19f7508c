import { fromArrayBuffer, writeArrayBuffer } from 'geotiff'
import ServiceFault from '../ServiceFault'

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

const mostCells = 25_000_000

/** Reads the first band of a GeoTIFF. */
export async function readRaster({ name, data }: { name: string; data: Uint8Array }): Promise<GeoRaster> {
  const fail = (why: string) => new ServiceFault(400, `"${name}" ${why}.`)
  const isTiff = /^(II[*+]\0|MM\0[*+])/.test(String.fromCharCode(...data.subarray(0, 4)))
  if (!isTiff) throw fail('is no GeoTIFF')
  try {
    const image = await (await fromArrayBuffer(new Uint8Array(data).buffer)).getImage()
    const [width, height] = [image.getWidth(), image.getHeight()]
    if (width * height > mostCells) throw fail(`has more than ${mostCells.toLocaleString('en')} cells`)
    const { ProjectedCSTypeGeoKey, GeographicTypeGeoKey } = image.getGeoKeys() ?? {}
    const wkid = Number(ProjectedCSTypeGeoKey ?? GeographicTypeGeoKey)
    if (!wkid || wkid === 32767) throw fail('doesn’t tell its reference system by a number')
    const [x, y] = image.getOrigin()
    const [across, down] = image.getResolution()
    const [values] = (await image.readRasters({ samples: [0] })) as unknown as ArrayLike<number>[]
    const none = image.getGDALNoData() ?? undefined
    return { ...{ values, width, height, wkid, none }, corner: [x, y], cell: [across, Math.abs(down)] }
  } catch (error) {
    throw error instanceof ServiceFault ? error : fail('is broken, or no GeoTIFF that tells its place')
  }
}

export function writeRaster({ values, width, height, corner, cell, wkid, none }: GeoRaster): Buffer {
  const data = writeArrayBuffer(Float32Array.from(values), {
    ...{ width, height, BitsPerSample: [32], SampleFormat: [3] },
    ...{ GTModelTypeGeoKey: 1, GTRasterTypeGeoKey: 1, ProjectedCSTypeGeoKey: wkid },
    ModelPixelScale: [...cell, 0],
    ModelTiepoint: [0, 0, 0, ...corner, 0],
    ...(none !== undefined && { GDAL_NODATA: String(none) }),
  })
  return Buffer.from(data)
}

/** The value of the cell at a place; nothing beyond the grid and where none is known. */
export function valueAt({ values, width, height, corner, cell, none }: GeoRaster, x: number, y: number) {
  const column = Math.floor((x - corner[0]) / cell[0])
  const row = Math.floor((corner[1] - y) / cell[1])
  if (!(column >= 0 && column < width && row >= 0 && row < height)) return
  const value = values[row * width + column]
  return value === none || !Number.isFinite(value) ? undefined : value
}
