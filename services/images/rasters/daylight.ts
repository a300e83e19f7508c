import type Block from '../Block'
import type Frame from '../Frame'
import { coordinatesOf } from '../Frame'
import type Raster from '../Raster'
import type { ImageSelection } from '../Raster'

const day = 86_400_000
const times = Array.from({ length: 12 }, (_, month) => Date.UTC(2026, month, 15))

/** Minutes from sunrise to sunset. The sun's upper edge is visible even when it is slightly below the horizon. */
export function daylightAt(latitude: number, time: number): number {
  const radians = Math.PI / 180
  const dayOfYear = (time - Date.UTC(new Date(time).getUTCFullYear(), 0, 0)) / day
  const declination = -Math.asin(
    0.39779 *
      Math.cos(
        radians * (0.98565 * (dayOfYear + 10) + 1.914 * Math.sin(radians * 0.98565 * (dayOfYear - 2))),
      ),
  )
  const [sine, cosine] = [Math.sin(latitude * radians), Math.cos(latitude * radians)]
  const hourAngleCosine =
    (Math.sin(-0.833 * radians) - sine * Math.sin(declination)) / (cosine * Math.cos(declination))
  return Math.round((Math.acos(Math.max(-1, Math.min(1, hourAngleCosine))) / Math.PI) * 1440)
}

/** The length of the day in the middle of each month. */
const daylight: Raster = {
  pixelType: 'U16',
  bands: ['Daylight'],
  geographic: true,
  extent: [-180, -90, 180, 90],
  pixelSize: 0.25,
  unit: 'minutes',
  timeSeries: { variable: 'daylight', description: 'Minutes from sunrise to sunset', times },
  defaultRule: {
    rasterFunction: 'ColorRamp',
    rasterFunctionArguments: {
      Colors: [
        [32, 38, 84],
        [92, 84, 140],
        [226, 150, 120],
        [252, 226, 150],
      ],
      Min: 0,
      Max: 1440,
    },
  },
  read(frame: Frame, { moment = times[0] }: ImageSelection): Block {
    const { width, height } = frame
    const nearest = times.reduce((a, b) => (Math.abs(b - moment) < Math.abs(a - moment) ? b : a))
    const values = new Uint16Array(width * height)
    const mask = new Uint8Array(width * height)
    coordinatesOf(frame).latitudes.forEach((latitude, row) => {
      if (Math.abs(latitude) > 90) return
      values.fill(daylightAt(latitude, nearest), row * width, (row + 1) * width)
      mask.fill(1, row * width, (row + 1) * width)
    })
    return { width, height, pixelType: 'U16', bands: [values], mask }
  },
}
export default daylight
