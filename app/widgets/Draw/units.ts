import GeometryService from 'corvane/tasks/GeometryService'

export interface UnitChoice {
  unit: string
  abbr?: string
}

export interface DrawConfig extends Record<string, unknown> {
  distanceUnits?: UnitChoice[]
  areaUnits?: UnitChoice[]
  isOperationalLayer?: boolean
}

/** Units of length. `name` is the key of the unit's name in the texts, and `code` is for the geometry service. */
export const distanceUnits = [
  { unit: 'KILOMETERS', name: 'kilometers', code: GeometryService.UNIT_KILOMETER },
  { unit: 'MILES', name: 'miles', code: GeometryService.UNIT_STATUTE_MILE },
  { unit: 'METERS', name: 'meters', code: GeometryService.UNIT_METER },
  { unit: 'FEET', name: 'feet', code: GeometryService.UNIT_FOOT },
  { unit: 'YARDS', name: 'yards', code: GeometryService.UNIT_INTERNATIONAL_YARD },
] as const

export const areaUnits = [
  { unit: 'SQUARE_KILOMETERS', name: 'squareKilometers', code: GeometryService.UNIT_SQUARE_KILOMETERS },
  { unit: 'SQUARE_MILES', name: 'squareMiles', code: GeometryService.UNIT_SQUARE_MILES },
  { unit: 'ACRES', name: 'acres', code: GeometryService.UNIT_ACRES },
  { unit: 'HECTARES', name: 'hectares', code: GeometryService.UNIT_HECTARES },
  { unit: 'SQUARE_METERS', name: 'squareMeters', code: GeometryService.UNIT_SQUARE_METERS },
  { unit: 'SQUARE_FEET', name: 'squareFeet', code: GeometryService.UNIT_SQUARE_FEET },
  { unit: 'SQUARE_YARDS', name: 'squareYards', code: GeometryService.UNIT_SQUARE_YARDS },
] as const

export type DistanceUnit = (typeof distanceUnits)[number]
export type AreaUnit = (typeof areaUnits)[number]

/** The configured units in their order, or all units if none of them is known. */
export function getConfiguredUnits<U extends { unit: string }>(
  allUnits: readonly U[],
  configured: UnitChoice[] = [],
): U[] {
  const selected = configured.flatMap(({ unit }) => allUnits.filter((entry) => entry.unit === unit))
  return selected.length ? selected : [...allUnits]
}
