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
 * Made-up weather that is plausible for the latitude, season, and hour. Everyone gets the same weather for the same
 * location and hour, and similar weather nearby and soon after. `time` is the local time, written as if it were UTC.
 */
export default function weatherAt(latitude: number, longitude: number, time: number): Weather {
  const hours = Math.floor(time / hour)
  const smoothNoise = (seed: number, step: number) => noise(seed, latitude, longitude, hours / step)
  const celsius = typicalTemperature(latitude, hours) + 16 * (smoothNoise(1, 60) - 0.5)
  const milesPerHour = Math.round(2 + 38 * smoothNoise(2, 9) ** 2)
  const wetness = smoothNoise(3, 12)
  const kind =
    wetness > 0.6
      ? precipitationKind(celsius, smoothNoise(4, 5), milesPerHour)
      : dryKind(celsius, smoothNoise(5, 6), milesPerHour)
  const strength = wetness > 0.6 ? (wetness - 0.6) / 0.4 : (wetness / 0.6) ** 2
  const levels = Object.entries(conditions[kind])
  const [code, description] = levels[Math.min(Math.floor(strength * levels.length), levels.length - 1)]
  return {
    code,
    description,
    milesPerHour,
    fahrenheit: Math.round(celsius * 1.8 + 32),
    windFrom: 720 * smoothNoise(6, 48),
  }
}

function typicalTemperature(latitude: number, hours: number): number {
  const yearlyMean = 27 - 45 * Math.abs(Math.sin((latitude * Math.PI) / 180)) ** 3
  // The warmest day is some weeks after the longest one, and the warmest hour is 3 p.m.
  const seasonalOffset = 0.3 * latitude * Math.cos((2 * Math.PI * (hours / 24 - 200)) / 365.25)
  return yearlyMean + seasonalOffset + 5 * Math.cos((2 * Math.PI * (hours - 15)) / 24)
}

function precipitationKind(celsius: number, instability: number, wind: number): Kind {
  if (celsius < -3) {
    if (wind > 22) return 'snowStorm'
    return instability > 0.75 ? 'snowThunder' : instability > 0.6 ? 'snowShowers' : 'snow'
  }
  if (celsius < 0) return 'freezingRain'
  if (celsius < 3) return instability > 0.6 ? 'sleetShowers' : 'sleet'
  if (celsius < 12 && instability < 0.3) return instability < 0.2 ? 'hail' : 'hailShowers'
  return instability > 0.7 ? 'rainThunder' : instability > 0.55 ? 'rainShowers' : 'rain'
}

function dryKind(celsius: number, humidity: number, wind: number): Kind {
  if (humidity < 0.75 || wind > 10) return 'dry'
  return celsius < 0 ? 'freezingMist' : 'mist'
}

/** A random number from 0 to 1 that changes gradually with location and time. */
function noise(seed: number, latitude: number, longitude: number, step: number): number {
  const cellSize = 6
  // Continue on the other side of the date line.
  const column = (index: number) => ((index % (360 / cellSize)) + 360 / cellSize) % (360 / cellSize)
  const interpolate = (position: number, valueAt: (index: number) => number): number => {
    const lower = Math.floor(position)
    const fraction = position - lower
    const smoothed = fraction * fraction * (3 - 2 * fraction)
    return valueAt(lower) * (1 - smoothed) + valueAt(lower + 1) * smoothed
  }
  return interpolate(step, (t) =>
    interpolate(latitude / cellSize, (y) =>
      interpolate(longitude / cellSize, (x) => random(seed, column(x), y, t)),
    ),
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
