import metersOf from '../../rules/units/metersOf'
import { type Street, speedLimits } from '../database/town'
import type { Way } from './Network'

/** What can be measured along a route, by the names in requests. */
export type CostName = 'TravelTime' | 'WalkTime' | 'Miles' | 'Kilometers'

export interface Cost {
  units: 'corvaneNAUMinutes' | 'corvaneNAUMiles' | 'corvaneNAUKilometers'
  /** The cost of a whole way. */
  of(way: Way, trafficLevel: number): number
  turns?: Record<Turn, number>
  trafficSupport: 'corvaneNTSNone' | 'corvaneNTSHistorical'
}

export type Turn = 'straight' | 'right' | 'left' | 'back'

const metersPerMile = metersOf('corvaneMiles')!
const walkingSpeed = 5000 / 60
const seconds = 1 / 60
const withoutTraffic = { trafficSupport: 'corvaneNTSNone' } as const

const costs: Record<CostName, Cost> = {
  TravelTime: {
    units: 'corvaneNAUMinutes',
    of: ({ meters, street: { kind } }, trafficLevel) =>
      (meters / metersPerMile / speedLimits[kind]) * 60 * (1 + trafficLevel * delays[kind]),
    // Drivers who turn left have to wait for oncoming traffic.
    turns: { straight: 0, right: 3 * seconds, left: 8 * seconds, back: 20 * seconds },
    trafficSupport: 'corvaneNTSHistorical',
  },
  WalkTime: { units: 'corvaneNAUMinutes', of: ({ meters }) => meters / walkingSpeed, ...withoutTraffic },
  Miles: { units: 'corvaneNAUMiles', of: ({ meters }) => meters / metersPerMile, ...withoutTraffic },
  Kilometers: { units: 'corvaneNAUKilometers', of: ({ meters }) => meters / 1000, ...withoutTraffic },
}
export default costs

/** The restriction that makes routes follow one-way streets. */
export const oneWay = 'Oneway'

/** How much longer a way takes at the busiest time, as a fraction. */
export const delays: Record<Street['kind'], number> = { arterial: 0.8, collector: 0.5, local: 0.1 }

export const townTimeZone = 'America/Chicago'

/** How busy the streets are, from 0 to 1, at the local time in a time zone. */
export function trafficLevelAt(time: Date, timeZone: string): number {
  const parts = new Intl.DateTimeFormat('en-US', {
    timeZone,
    weekday: 'short',
    hour: 'numeric',
    minute: 'numeric',
    hourCycle: 'h23',
  }).formatToParts(time)
  const readPart = (type: string) => parts.find((part) => part.type === type)!.value
  if (['Sat', 'Sun'].includes(readPart('weekday'))) return 0
  const hour = Number(readPart('hour')) + Number(readPart('minute')) / 60
  return Math.max(0, ...[8, 17].map((peak) => 1 - Math.abs(hour - peak) / 2))
}
