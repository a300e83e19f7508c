import units from '../units'

const surveyFoot = 1200 / 3937

/** Metres of linear units, by code and by name. */
const lengths: Record<string | number, number> = {
  9001: 1,
  9002: 0.3048,
  9003: surveyFoot,
  9014: 1.8288,
  9030: 1852,
  9035: 5280 * surveyFoot,
  9036: 1000,
  9093: 1609.344,
  9096: 0.9144,
  109005: 0.1,
  109006: 0.01,
  109007: 0.001,
  109008: 0.0254,
  109009: surveyFoot / 12,
  [units.MILLIMETERS]: 0.001,
  [units.CENTIMETERS]: 0.01,
  [units.DECIMETERS]: 0.1,
  [units.METERS]: 1,
  [units.KILOMETERS]: 1000,
  [units.INCHES]: 0.0254,
  [units.FEET]: 0.3048,
  [units.YARDS]: 0.9144,
  [units.MILES]: 1609.344,
  [units.NAUTICAL_MILES]: 1852,
  [units.POINTS]: 0.0254 / 72,
}

/** Square metres of areal units, by code and by name. */
const areas: Record<string | number, number> = {
  109401: 10_000,
  109402: 4046.8564224,
  109403: 100,
  109404: 1,
  109405: 0.3048 ** 2,
  109406: surveyFoot ** 2,
  109409: 1852 ** 2,
  109413: 1609.344 ** 2,
  109414: 1e6,
  109439: 1609.344 ** 2,
  109442: 0.9144 ** 2,
  [units.ACRES]: 4046.8564224,
  [units.ARES]: 100,
  [units.HECTARES]: 10_000,
  [units.SQUARE_MILLIMETERS]: 1e-6,
  [units.SQUARE_CENTIMETERS]: 1e-4,
  [units.SQUARE_DECIMETERS]: 1e-2,
  [units.SQUARE_METERS]: 1,
  [units.SQUARE_KILOMETERS]: 1e6,
  [units.SQUARE_INCHES]: 0.0254 ** 2,
  [units.SQUARE_FEET]: 0.3048 ** 2,
  [units.SQUARE_YARDS]: 0.9144 ** 2,
  [units.SQUARE_MILES]: 1609.344 ** 2,
  [units.SQUARE_NAUTICAL_MILES]: 1852 ** 2,
}

/** A unit's code or its name. */
export type Unit = number | string

export function metresOf(unit: Unit): number | undefined {
  return lengths[unit]
}

export function squareMetresOf(unit: Unit): number | undefined {
  return areas[unit]
}
