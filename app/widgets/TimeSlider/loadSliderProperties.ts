import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import request from 'corvane/request'
import TimeExtent from 'corvane/TimeExtent'

/** The web map's settings for playing its time. */
export interface TimeSliderProperties {
  startTime: number
  endTime: number
  thumbCount?: number
  numberOfStops?: number
  timeStopInterval?: { interval: number; units: string }
  thumbMovingRate?: number
}

/** How long to wait for a service's current time extent before using the known one, in milliseconds. */
const requestTimeout = 10_000

/** Returns a copy of the web map's settings. With live layers, it's limited to the time for which there is data now. */
export async function loadSliderProperties(map: CorvaneMap): Promise<TimeSliderProperties | null> {
  const stored = map.itemInfo?.itemData.widgets?.timeSlider?.properties
  if (!stored) return null
  const properties = structuredClone(stored) as TimeSliderProperties
  if (!map.layers.some(hasLiveData)) return properties
  const extents = await Promise.all(map.layers.map(loadTimeExtent))
  return { ...properties, ...limitRange(properties, extents) }
}

function hasLiveData(layer: Layer): boolean {
  return !!layer.url && !!layer.timeInfo?.hasLiveData
}

async function loadTimeExtent(layer: Layer): Promise<TimeExtent | null> {
  const knownExtent = layer.timeInfo?.timeExtent ?? null
  if (!hasLiveData(layer)) return knownExtent
  try {
    const { timeExtent } = await request<{ timeExtent?: [number, number] }>({
      url: layer.url!,
      content: { f: 'json', returnUpdates: true },
      timeout: requestTimeout,
    })
    return Array.isArray(timeExtent) && timeExtent.length === 2 ? new TimeExtent(timeExtent) : knownExtent
  } catch (error) {
    console.warn(`The current time extent of ${layer.url} could not be loaded.`, error)
    return knownExtent
  }
}

/** Limits a range to the time with data. If there is none in the range, returns the whole time with data. */
function limitRange({ startTime, endTime }: TimeSliderProperties, extents: (TimeExtent | null)[]) {
  const times = extents.flatMap((extent) => extent?.toJson() ?? []).filter((time) => time !== null)
  if (!times.length) return {}
  const [start, end] = [Math.min(...times), Math.max(...times)]
  if (startTime > end || endTime < start) return { startTime: start, endTime: end }
  return { startTime: Math.max(startTime, start), endTime: Math.min(endTime, end) }
}
