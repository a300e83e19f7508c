import conditions, { type Kind } from './conditions'

export interface Weather {
  code: string
  description: string
  fahrenheit: number
  /** Where the wind comes from, in degrees from the north. */
  windFrom: number
  milesPerHour: number
}

const hour = 3_600_000

/**
 * Made-up weather that is plausible for the latitude, season, and hour. Everyone gets the same for one place and hour,
 * and similar weather nearby and soon after. `time` is the local time, written as if it were UTC.
 */
export default function weatherAt(latitude: number, longitude: number, time: number): Weather {
  const hours = Math.floor(time / hour)
  const gently = (what: number, step: number) => noise(what, latitude, longitude, hours / step)
  const celsius = usualTemperature(latitude, hours) + 16 * (gently(1, 60) - 0.5)
  const milesPerHour = Math.round(2 + 38 * gently(2, 9) ** 2)
  const wetness = gently(3, 12)
  const kind =
    wetness > 0.6
      ? whatFalls(celsius, gently(4, 5), milesPerHour)
      : whatHangs(celsius, gently(5, 6), milesPerHour)
  const strength = wetness > 0.6 ? (wetness - 0.6) / 0.4 : (wetness / 0.6) ** 2
  const ladder = Object.entries(conditions[kind])
  const [code, description] = ladder[Math.min(Math.floor(strength * ladder.length), ladder.length - 1)]
  return {
    code,
    description,
    milesPerHour,
    fahrenheit: Math.round(celsius * 1.8 + 32),
    windFrom: 720 * gently(6, 48),
  }
}

function usualTemperature(latitude: number, hours: number): number {
  const ofYear = 27 - 45 * Math.abs(Math.sin((latitude * Math.PI) / 180)) ** 3
  // The warmest day is some weeks after the longest one, and the warmest hour is 3 p.m.
  const ofSeason = 0.3 * latitude * Math.cos((2 * Math.PI * (hours / 24 - 200)) / 365.25)
  return ofYear + ofSeason + 5 * Math.cos((2 * Math.PI * (hours - 15)) / 24)
}

function whatFalls(celsius: number, unrest: number, wind: number): Kind {
  if (celsius < -3) {
    if (wind > 22) return 'snowStorm'
    return unrest > 0.75 ? 'snowThunder' : unrest > 0.6 ? 'snowShowers' : 'snow'
  }
  if (celsius < 0) return 'freezingRain'
  if (celsius < 3) return unrest > 0.6 ? 'sleetShowers' : 'sleet'
  if (celsius < 12 && unrest < 0.3) return unrest < 0.2 ? 'hail' : 'hailShowers'
  return unrest > 0.7 ? 'rainThunder' : unrest > 0.55 ? 'rainShowers' : 'rain'
}

function whatHangs(celsius: number, damp: number, wind: number): Kind {
  if (damp < 0.75 || wind > 10) return 'dry'
  return celsius < 0 ? 'freezingMist' : 'mist'
}

/** A random number from 0 to 1 that changes gradually with location and time. */
function noise(what: number, latitude: number, longitude: number, step: number): number {
  const degrees = 6
  // Continue on the other side of the date line.
  const column = (index: number) => ((index % (360 / degrees)) + 360 / degrees) % (360 / degrees)
  const along = (place: number, at: (index: number) => number): number => {
    const before = Math.floor(place)
    const part = place - before
    const share = part * part * (3 - 2 * part)
    return at(before) * (1 - share) + at(before + 1) * share
  }
  return along(step, (t) =>
    along(latitude / degrees, (y) => along(longitude / degrees, (x) => random(what, column(x), y, t))),
  )
}

/** A pseudorandom number from 0 to 1, always the same for the same arguments. */
function random(...numbers: number[]): number {
  let value = 0
  for (const number of numbers) {
    value = Math.imul(value ^ number, 0x9e3779b1)
    value = Math.imul(value ^ (value >>> 15), 0x85ebca6b)
    value ^= value >>> 13
  }
  return (value >>> 0) / 2 ** 32
}
