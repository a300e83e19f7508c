import { addUnits } from './units'

/** More would only be fractions of a pixel apart. */
const most = 5000

/** So many dates, evenly from the start to the end. */
export function stopsByCount(start: Date, end: Date, count: number): Date[] {
  const steps = Math.min(most, Math.max(2, Math.round(count) || 2)) - 1
  const length = end.getTime() - start.getTime()
  return Array.from({ length: steps + 1 }, (_, i) => new Date(start.getTime() + (length * i) / steps))
}

/** Dates in whole intervals from the start until the end is reached; none for an interval that leads nowhere. */
export function stopsByInterval(start: Date, end: Date, count: number, unit: string): Date[] {
  const step = Number(addUnits(start, count, unit)) - start.getTime()
  if (!(step > 0)) return []
  const every = count * Math.ceil((end.getTime() - start.getTime()) / step / most || 1)
  const stops = [start]
  // Each counts from the start, so that a month's last day stays the last.
  while (stops.at(-1)! < end) stops.push(addUnits(start, every * stops.length, unit)!)
  return stops
}
