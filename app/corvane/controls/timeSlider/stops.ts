import { addUnits } from './units'

/** The maximum number of stops. More would be only fractions of a pixel apart. */
const maxStops = 5000

/** Evenly spaced dates from the start to the end. */
export function createStopsByCount(start: Date, end: Date, count: number): Date[] {
  const stepCount = Math.min(maxStops, Math.max(2, Math.round(count) || 2)) - 1
  const duration = end.getTime() - start.getTime()
  return Array.from(
    { length: stepCount + 1 },
    (_, i) => new Date(start.getTime() + (duration * i) / stepCount),
  )
}

/** Dates at equal intervals from the start until the end is reached. Empty if the interval isn't valid. */
export function createStopsByInterval(start: Date, end: Date, count: number, unit: string): Date[] {
  const step = Number(addUnits(start, count, unit)) - start.getTime()
  if (!(step > 0)) return []
  const interval = count * Math.ceil((end.getTime() - start.getTime()) / step / maxStops || 1)
  const stops = [start]
  // Calculate each date from the start, so that January 31 is followed by February 28 and March 31.
  while (stops.at(-1)! < end) stops.push(addUnits(start, interval * stops.length, unit)!)
  return stops
}
