import type Block from '../Block'
import { createValues, type PixelType } from '../Block'
import type Frame from '../Frame'
import { coordinatesOf, latitudeOf, longitudeOf, xOf, yOf } from '../Frame'
import { metersOf, Surface, townExtent } from './town'

/** The size of the finest pixels in units of Web Mercator: three quarters of a meter on the ground. */
export const pixelSize = 1

/** Reads values from the plan of the sample town. Each location gets the value at the center of its finest pixel. */
export default function createTownReader(
  pixelType: PixelType,
  bandCount: number,
  write: (surface: Surface, east: number, north: number, bands: Block['bands'], index: number) => void,
) {
  return (frame: Frame): Block => {
    const { width, height } = frame
    const coordinates = coordinatesOf(frame)
    const [xmin, ymin, xmax, ymax] = townExtent
    const pixelCenter = (value: number, from: number) =>
      from + (Math.floor((value - from) / pixelSize) + 0.5) * pixelSize
    const xs = coordinates.longitudes.map((longitude) => pixelCenter(xOf(longitude), xmin))
    const ys = coordinates.latitudes.map((latitude) => pixelCenter(yOf(latitude), ymin))
    const { easts, norths } = metersOf({ longitudes: xs.map(longitudeOf), latitudes: ys.map(latitudeOf) })
    const surface = new Surface()
    const bands = Array.from({ length: bandCount }, () => createValues(pixelType, width * height))
    const mask = new Uint8Array(width * height)
    for (let row = 0; row < height; row++) {
      if (!(ys[row] > ymin && ys[row] < ymax)) continue
      for (let column = 0; column < width; column++) {
        if (!(xs[column] > xmin && xs[column] < xmax)) continue
        const index = row * width + column
        mask[index] = 1
        write(surface, easts[column], norths[row], bands, index)
      }
    }
    return { width, height, pixelType, bands, mask }
  }
}
