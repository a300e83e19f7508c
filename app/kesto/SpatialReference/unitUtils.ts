/** Linear units in meters, in the order in which they are offered. */
const projectUnits: Record<string, number> = {
  INCHES: 0.0254,
  FOOT: 0.3048,
  FOOT_US: 0.3048006096012192,
  YARDS: 0.9144,
  MILES: 1609.344,
  NAUTICAL_MILES: 1852,
  MILLIMETERS: 0.001,
  CENTIMETERS: 0.01,
  METER: 1,
  KILOMETERS: 1000,
  DECIMETERS: 0.1,
  LINK_CLARKE: 0.2011661949,
  FOOT_GOLD_COAST: 0.3047997101815088,
  FOOT_CLARKE: 0.304797265,
  CHAIN_SEARS_1922_TRUNCATED: 20.116756,
  YARD_INDIAN: 0.9143985307444408,
  CHAIN_BENOIT_1895_B: 20.11678249437587,
  YARD_SEARS: 0.9143984146160287,
  CHAIN_SEARS: 20.11676512155263,
  FOOT_SEARS: 0.3047994715386762,
  YARD_INDIAN_1937: 0.91439523,
  '50_KILOMETERS': 50_000,
  '150_KILOMETERS': 150_000,
}

const degree = 0.0174532925199433

/** Angular units in radians. Grid references count as degrees. */
const geographicUnits: Record<string, number> = {
  DECIMAL_DEGREES: degree,
  DEGREE_MINUTE_SECONDS: degree,
  DEGREE: degree,
  GRAD: 0.01570796326794897,
  MGRS: degree,
  USNG: degree,
}

/** Functions for units by name, in upper or lower case. */
const unitUtils = {
  convertUnit(from: string, to: string, value: number): number {
    return unitUtils.getUnitRate(from, to) * value
  },

  /** How many of the second unit equal one of the first. NaN if a unit is unknown. */
  getUnitRate(from: string, to: string): number {
    return rateOf(from) / rateOf(to)
  },

  isProjectUnit(name: string): boolean {
    return Object.hasOwn(projectUnits, upper(name))
  },

  isGeographicUnit(name: string): boolean {
    return Object.hasOwn(geographicUnits, upper(name))
  },

  getProjectUnits: (): string[] => Object.keys(projectUnits),
  getGeographicUnits: (): string[] => Object.keys(geographicUnits),
}

export default unitUtils

function rateOf(name: string): number {
  if (unitUtils.isProjectUnit(name)) return projectUnits[upper(name)]!
  return unitUtils.isGeographicUnit(name) ? geographicUnits[upper(name)]! : Number.NaN
}

function upper(name: string): string {
  return String(name ?? '').toUpperCase()
}
