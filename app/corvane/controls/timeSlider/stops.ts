import { addUnits } from './units'

/** The maximum number of stops. More would be only fractions of a pixel apart. */
const most = 5000

/** Evenly spaced dates from the start to the end. */
export function stopsByCount(start: Date, end: Date, count: number): Date[] {
  const steps = Math.min(most, Math.max(2, Math.round(count) || 2)) - 1
  const length = end.getTime() - start.getTime()
  return Array.from({ length: steps + 1 }, (_, i) => new Date(start.getTime() + (length * i) / steps))
}

/** Dates at equal intervals from the start until the end is reached. Empty if the interval isn't valid. */
export function stopsByInterval(start: Date, end: Date, count: number, unit: string): Date[] {
  const step = Number(addUnits(start, count, unit)) - start.getTime()
  if (!(step > 0)) return []
  const every = count * Math.ceil((end.getTime() - start.getTime()) / step / most || 1)
  const stops = [start]
  // Calculate each date from the start, so that January 31 is followed by February 28 and March 31.
  while (stops.at(-1)! < end) stops.push(addUnits(start, every * stops.length, unit)!)
  return stops
}
