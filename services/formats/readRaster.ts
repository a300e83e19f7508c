import { fromArrayBuffer, type GeoTIFFImage } from 'geotiff'
import ServiceFault from '../ServiceFault'
import type GeoRaster from './GeoRaster'
import { isSupportedCompression } from './unpackTiles'

const maxCells = 25_000_000
/** The limit for all bands, uncompressed. */
const maxBytes = 400_000_000
/** The width and height of tiles are multiples of this. */
const tileSizeUnit = 16
const maxTiles = 100_000

/** Reads the first band of a GeoTIFF. */
export default async function readRaster(name: string, data: Uint8Array): Promise<GeoRaster> {
  const createFault = (reason: string) => new ServiceFault(400, `"${name}" ${reason}.`)
  const isTiff = /^(II[*+]\0|MM\0[*+])/.test(String.fromCharCode(...data.subarray(0, 4)))
  if (!isTiff) throw createFault("isn't a GeoTIFF")
  try {
    const image = await (await fromArrayBuffer(new Uint8Array(data).buffer)).getImage()
    const [width, height] = [image.getWidth(), image.getHeight()]
    if (width * height > maxCells) throw createFault(`has more than ${maxCells.toLocaleString('en')} cells`)
    if (!isSupportedCompression(image.fileDirectory.getValue('Compression')))
      throw createFault('has an unsupported compression. Save it with Deflate or LZW')
    const { ProjectedCSTypeGeoKey, GeographicTypeGeoKey, GTRasterTypeGeoKey } = image.getGeoKeys() ?? {}
    const wkid = Number(ProjectedCSTypeGeoKey ?? GeographicTypeGeoKey)
    if (!wkid || wkid === 32767) throw createFault('doesn’t have an EPSG code for its spatial reference')
    const [x, y] = image.getOrigin()
    const [cellWidth, cellHeight] = image.getResolution()
    // The origin is a corner, or the center of the first cell, as in many elevation models.
    const offset = GTRasterTypeGeoKey === 2 ? 0.5 : 0
    const values = await valuesOf(image, data.length)
    const noData = image.getGDALNoData() ?? undefined
    return {
      values,
      width,
      height,
      wkid,
      // The header can have more digits than the cells.
      noData: noData && values instanceof Float32Array ? Math.fround(noData) : noData,
      corner: [x - offset * cellWidth, y + offset * Math.abs(cellHeight)],
      cellSize: [cellWidth, Math.abs(cellHeight)],
    }
  } catch (error) {
    throw error instanceof ServiceFault ? error : createFault('is damaged or has no location')
  }
}

async function valuesOf(image: GeoTIFFImage, size: number): Promise<GeoRaster['values']> {
  const [tileWidth, tileHeight] = [image.getTileWidth(), image.getTileHeight()]
  const count = Math.ceil(image.getWidth() / tileWidth) * Math.ceil(image.getHeight() / tileHeight)
  const hasStandardTiles =
    !image.isTiled || (tileWidth % tileSizeUnit === 0 && tileHeight % tileSizeUnit === 0)
  const lengths = await image.fileDirectory.loadValue(image.isTiled ? 'TileByteCounts' : 'StripByteCounts')
  const byteCounts = [lengths ?? 0].flatMap((part) =>
    typeof part === 'object' ? Array.from(part, Number) : part,
  )
  // Overlapping tiles can add up to many times the size of the file.
  const isPlausible =
    hasStandardTiles && count <= maxTiles && byteCounts.reduce((sum, length) => sum + length, 0) <= size
  if (!(isPlausible && count * tileWidth * tileHeight * image.getBytesPerPixel() <= maxBytes))
    throw new RangeError('No program writes such tiles.')
  const [values] = (await image.readRasters({ samples: [0] })) as unknown as Float32Array[]
  // With shared memory, other threads can read the values without copying them.
  const shared = new SharedArrayBuffer(values.byteLength)
  const copy = new (values.constructor as Float32ArrayConstructor)(shared)
  copy.set(values)
  return copy
}
