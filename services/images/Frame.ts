import type { Box } from '../maps/readMap'

/** A part of the world as a grid of pixels, in Web Mercator or in degrees. */
export default interface Frame {
  box: Box
  geographic: boolean
  width: number
  height: number
}

const earthRadius = 6378137

/** The same frame with a margin, for functions that also need neighboring pixels. */
export function addMargin(
  { box: [xmin, ymin, xmax, ymax], geographic, width, height }: Frame,
  margin = 1,
): Frame {
  const [x, y] = [((xmax - xmin) / width) * margin, ((ymax - ymin) / height) * margin]
  return {
    box: [xmin - x, ymin - y, xmax + x, ymax + y],
    geographic,
    width: width + 2 * margin,
    height: height + 2 * margin,
  }
}

/** The longitudes of a frame's columns and the latitudes of its rows, at the centers of pixels. */
export function coordinatesOf({ box, geographic, width, height }: Frame) {
  const [xmin, ymin, xmax, ymax] = box
  const xs = Float64Array.from(
    { length: width },
    (_, column) => xmin + ((column + 0.5) * (xmax - xmin)) / width,
  )
  const ys = Float64Array.from({ length: height }, (_, row) => ymax - ((row + 0.5) * (ymax - ymin)) / height)
  return geographic
    ? { longitudes: xs, latitudes: ys }
    : { longitudes: xs.map(longitudeOf), latitudes: ys.map(latitudeOf) }
}

/** The size of a pixel on the ground in meters, at the center of the frame. */
export function groundPixelSize(frame: Frame): number {
  const { box, geographic, width } = frame
  const pixelWidth = (box[2] - box[0]) / width
  const centerY = (box[1] + box[3]) / 2
  const latitude = ((geographic ? centerY : latitudeOf(centerY)) * Math.PI) / 180
  return pixelWidth * (geographic ? (earthRadius * Math.PI) / 180 : 1) * Math.cos(latitude)
}

export const longitudeOf = (x: number) => ((x / earthRadius) * 180) / Math.PI
export const latitudeOf = (y: number) =>
  ((2 * Math.atan(Math.exp(y / earthRadius)) - Math.PI / 2) * 180) / Math.PI
export const xOf = (longitude: number) => (longitude * Math.PI * earthRadius) / 180
export const yOf = (latitude: number) =>
  earthRadius * Math.log(Math.tan(Math.PI / 4 + (latitude * Math.PI) / 360))
