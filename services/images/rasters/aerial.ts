import { type AerialImage, aerialImages } from '../../database/tables/aerial_pictures'
import type { Box } from '../../maps/readMap'
import type Block from '../Block'
import type Frame from '../Frame'
import { coordinatesOf, xOf, yOf } from '../Frame'
import type Raster from '../Raster'
import type { ImageSelection } from '../Raster'
import { pixelSize } from './createTownReader'
import paintTown from './paintTown'
import { boxOf, townExtent } from './town'

/** An image, drawn for one resolution. */
interface RenderedImage {
  width: number
  height: number
  /** Four bytes for each pixel. */
  bytes: Uint8Array
}

const maxBytes = 100e6
/** Sorted by last use, with the most recent one at the end. */
const renderedImages = new Map<string, RenderedImage>()

/** The image with pixels of 1, 2, 4, ... times the finest size, drawn when it is first used. */
function getRenderedImage(image: AerialImage, level: number): RenderedImage {
  const key = `${image.id}/${level}`
  const cached = renderedImages.get(key)
  if (cached) renderedImages.delete(key)
  const rendered = cached ?? renderImage(image, pixelSize * 2 ** level)
  renderedImages.set(key, rendered)
  let totalBytes = [...renderedImages.values()].reduce((sum, { bytes }) => sum + bytes.length, 0)
  for (const [oldest, { bytes }] of renderedImages) {
    if (totalBytes <= maxBytes || oldest === key) break
    renderedImages.delete(oldest)
    totalBytes -= bytes.length
  }
  return rendered
}

function boundsOf({ west, south, width, height }: AerialImage): Box {
  return [west, south, west + width, south + height]
}

function renderImage(image: AerialImage, size: number): RenderedImage {
  const box = boxOf(boundsOf(image))
  const [width, height] = [Math.round((box[2] - box[0]) / size), Math.round((box[3] - box[1]) / size)]
  return { width, height, bytes: paintTown(image, width, height) }
}

const combiners: Partial<Record<string, (sum: number, value: number) => number>> = {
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
  read(frame: Frame, { items, operation = 'MT_FIRST' }: ImageSelection): Block {
    const { width, height } = frame
    const { longitudes, latitudes } = coordinatesOf(frame)
    const [xs, ys] = [longitudes.map(xOf), latitudes.map(yOf)]
    const pixelWidth = width > 1 ? Math.abs(xs[1] - xs[0]) : pixelSize
    const level = Math.max(0, Math.min(6, Math.round(Math.log2(pixelWidth / pixelSize))))
    const images = items?.map((id) => aerialImages[id - 1]).filter(Boolean) ?? [...aerialImages].reverse()
    if (operation === 'MT_LAST') images.reverse()
    const combine = combiners[operation]
    const length = width * height
    const counts = new Uint8Array(length)
    // Sums can exceed the range of bytes.
    const bands = Array.from({ length: 4 }, () =>
      combine ? new Uint16Array(length) : new Uint8Array(length),
    )
    let missingCount = length
    for (const image of images) {
      if (!missingCount && !combine) break
      const [xmin, ymin, xmax, ymax] = boxOf(boundsOf(image))
      if (xs[0] > xmax || xs[width - 1] < xmin || ys[0] < ymin || ys[height - 1] > ymax) continue
      const rendered = getRenderedImage(image, level)
      const columns = Int32Array.from(xs, (x) => Math.floor(((x - xmin) / (xmax - xmin)) * rendered.width))
      for (let row = 0; row < height; row++) {
        const sourceRow = Math.floor(((ymax - ys[row]) / (ymax - ymin)) * rendered.height)
        if (sourceRow < 0 || sourceRow >= rendered.height) continue
        for (let column = 0; column < width; column++) {
          const index = row * width + column
          const sourceColumn = columns[column]
          if ((counts[index] && !combine) || sourceColumn < 0 || sourceColumn >= rendered.width) continue
          const from = (sourceRow * rendered.width + sourceColumn) * 4
          for (let band = 0; band < 4; band++) {
            const value = rendered.bytes[from + band]
            bands[band][index] = combine && counts[index] ? combine(bands[band][index], value) : value
          }
          if (!counts[index]++) missingCount--
        }
      }
    }
    const mask = missingCount ? counts.map((count) => (count ? 1 : 0)) : null
    if (!combine) return { width, height, pixelType: 'U8', bands, mask }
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
