import { type AerialPicture, aerialPictures } from '../../database/tables/aerial_pictures'
import type { Box } from '../../maps/readMap'
import type Block from '../Block'
import type Frame from '../Frame'
import { placesOf, xOf, yOf } from '../Frame'
import type Raster from '../Raster'
import type { Choice } from '../Raster'
import { pixelSize } from './ofTown'
import paintTown from './paintTown'
import { boxOf, townExtent } from './town'

/** An image, drawn for one resolution. */
interface Sheet {
  width: number
  height: number
  /** Four bytes for each pixel. */
  bytes: Uint8Array
}

const mostBytes = 100e6
/** Sorted by last use, with the most recent one at the end. */
const sheets = new Map<string, Sheet>()

/** The image with pixels of 1, 2, 4, ... times the finest size, drawn when it is first used. */
function sheetOf(picture: AerialPicture, level: number): Sheet {
  const key = `${picture.id}/${level}`
  const known = sheets.get(key)
  if (known) sheets.delete(key)
  const sheet = known ?? drawSheet(picture, pixelSize * 2 ** level)
  sheets.set(key, sheet)
  let held = [...sheets.values()].reduce((sum, { bytes }) => sum + bytes.length, 0)
  for (const [oldest, { bytes }] of sheets) {
    if (held <= mostBytes || oldest === key) break
    sheets.delete(oldest)
    held -= bytes.length
  }
  return sheet
}

function boundsOf({ west, south, width, height }: AerialPicture): Box {
  return [west, south, west + width, south + height]
}

function drawSheet(picture: AerialPicture, size: number): Sheet {
  const box = boxOf(boundsOf(picture))
  const [width, height] = [Math.round((box[2] - box[0]) / size), Math.round((box[3] - box[1]) / size)]
  return { width, height, bytes: paintTown(picture, width, height) }
}

const combine: Partial<Record<string, (sum: number, value: number) => number>> = {
  MT_MIN: Math.min,
  MT_MAX: Math.max,
  MT_SUM: (sum, value) => sum + value,
  MT_MEAN: (sum, value) => sum + value,
  MT_BLEND: (sum, value) => sum + value,
}

/** Aerial images of the sample town from two flights. */
const aerial: Raster = {
  pixelType: 'U8',
  bands: ['Red', 'Green', 'Blue', 'Infrared'],
  geographic: false,
  extent: townExtent,
  pixelSize,
  canMeasure: true,
  dataType: 'corvaneImageServiceDataTypeGeneric',
  functions: [
    { name: 'None', description: 'Natural color', rule: { rasterFunction: 'None' } },
    {
      name: 'Infrared',
      description: 'Vegetation in red',
      rule: { rasterFunction: 'ExtractBand', rasterFunctionArguments: { BandIDs: [3, 0, 1] } },
    },
    {
      name: 'Vegetation',
      description: 'Vegetation density',
      rule: {
        rasterFunction: 'ColorRamp',
        rasterFunctionArguments: {
          Raster: {
            rasterFunction: 'NDVI',
            rasterFunctionArguments: { VisibleBandID: 0, InfraredBandID: 3 },
          },
          Min: -0.3,
          Max: 0.7,
          Colors: [
            [150, 110, 90],
            [240, 230, 190],
            [130, 180, 90],
            [20, 90, 40],
          ],
        },
      },
    },
  ],
  read(frame: Frame, { items, operation = 'MT_FIRST' }: Choice): Block {
    const { width, height } = frame
    const { longitudes, latitudes } = placesOf(frame)
    const [xs, ys] = [longitudes.map(xOf), latitudes.map(yOf)]
    const pixel = width > 1 ? Math.abs(xs[1] - xs[0]) : pixelSize
    const level = Math.max(0, Math.min(6, Math.round(Math.log2(pixel / pixelSize))))
    const wanted = items?.map((id) => aerialPictures[id - 1]).filter(Boolean) ?? [...aerialPictures].reverse()
    if (operation === 'MT_LAST') wanted.reverse()
    const add = combine[operation]
    const length = width * height
    const counts = new Uint8Array(length)
    // Sums can exceed the range of bytes.
    const bands = Array.from({ length: 4 }, () => (add ? new Uint16Array(length) : new Uint8Array(length)))
    let missing = length
    for (const picture of wanted) {
      if (!missing && !add) break
      const [xmin, ymin, xmax, ymax] = boxOf(boundsOf(picture))
      if (xs[0] > xmax || xs[width - 1] < xmin || ys[0] < ymin || ys[height - 1] > ymax) continue
      const sheet = sheetOf(picture, level)
      const columns = Int32Array.from(xs, (x) => Math.floor(((x - xmin) / (xmax - xmin)) * sheet.width))
      for (let row = 0; row < height; row++) {
        const line = Math.floor(((ymax - ys[row]) / (ymax - ymin)) * sheet.height)
        if (line < 0 || line >= sheet.height) continue
        for (let column = 0; column < width; column++) {
          const index = row * width + column
          const across = columns[column]
          if ((counts[index] && !add) || across < 0 || across >= sheet.width) continue
          const from = (line * sheet.width + across) * 4
          for (let band = 0; band < 4; band++) {
            const value = sheet.bytes[from + band]
            bands[band][index] = add && counts[index] ? add(bands[band][index], value) : value
          }
          if (!counts[index]++) missing--
        }
      }
    }
    const mask = missing ? counts.map((count) => (count ? 1 : 0)) : null
    if (!add) return { width, height, pixelType: 'U8', bands, mask }
    const isMean = operation === 'MT_MEAN' || operation === 'MT_BLEND'
    const combined = bands.map((sums) => {
      const values = new Uint8Array(length)
      for (let i = 0; i < length; i++)
        values[i] = Math.min(255, isMean ? sums[i] / (counts[i] || 1) : sums[i])
      return values
    })
    return { width, height, pixelType: 'U8', bands: combined, mask }
  },
}
export default aerial
