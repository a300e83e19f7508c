import { fromArrayBuffer, type GeoTIFFImage } from 'geotiff'
import ServiceFault from '../ServiceFault'
import type GeoRaster from './GeoRaster'
import { isPackedSafely } from './unpackTiles'

const mostCells = 25_000_000
/** The limit for all bands, uncompressed. */
const mostBytes = 400_000_000
/** The width and height of tiles are multiples of this. */
const smallestTile = 16
const mostTiles = 100_000

/** Reads the first band of a GeoTIFF. */
export default async function readRaster(name: string, data: Uint8Array): Promise<GeoRaster> {
  const fail = (why: string) => new ServiceFault(400, `"${name}" ${why}.`)
  const isTiff = /^(II[*+]\0|MM\0[*+])/.test(String.fromCharCode(...data.subarray(0, 4)))
  if (!isTiff) throw fail("isn't a GeoTIFF")
  try {
    const image = await (await fromArrayBuffer(new Uint8Array(data).buffer)).getImage()
    const [width, height] = [image.getWidth(), image.getHeight()]
    if (width * height > mostCells) throw fail(`has more than ${mostCells.toLocaleString('en')} cells`)
    if (!isPackedSafely(image.fileDirectory.getValue('Compression')))
      throw fail('has an unsupported compression. Save it with Deflate or LZW')
    const { ProjectedCSTypeGeoKey, GeographicTypeGeoKey } = image.getGeoKeys() ?? {}
    const wkid = Number(ProjectedCSTypeGeoKey ?? GeographicTypeGeoKey)
    if (!wkid || wkid === 32767) throw fail('doesn’t have an EPSG code for its spatial reference')
    const [x, y] = image.getOrigin()
    const [across, down] = image.getResolution()
    const values = await valuesOf(image, data.length)
    const none = image.getGDALNoData() ?? undefined
    return { values, width, height, wkid, none, corner: [x, y], cell: [across, Math.abs(down)] }
  } catch (error) {
    throw error instanceof ServiceFault ? error : fail('is damaged or has no location')
  }
}

async function valuesOf(image: GeoTIFFImage, size: number): Promise<GeoRaster['values']> {
  const [across, down] = [image.getTileWidth(), image.getTileHeight()]
  const count = Math.ceil(image.getWidth() / across) * Math.ceil(image.getHeight() / down)
  const isWhole = !image.isTiled || (across % smallestTile === 0 && down % smallestTile === 0)
  const lengths = await image.fileDirectory.loadValue(image.isTiled ? 'TileByteCounts' : 'StripByteCounts')
  const packed = [lengths ?? 0].flatMap((part) =>
    typeof part === 'object' ? Array.from(part, Number) : part,
  )
  // Overlapping tiles can add up to many times the size of the file.
  const isSound = isWhole && count <= mostTiles && packed.reduce((sum, length) => sum + length, 0) <= size
  if (!(isSound && count * across * down * image.getBytesPerPixel() <= mostBytes))
    throw new RangeError('No program writes such tiles.')
  const [values] = (await image.readRasters({ samples: [0] })) as unknown as Float32Array[]
  // With shared memory, other threads can read the values without copying them.
  const shared = new SharedArrayBuffer(values.byteLength)
  const copy = new (values.constructor as Float32ArrayConstructor)(shared)
  copy.set(values)
  return copy
}
