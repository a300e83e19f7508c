import SpatialReference from 'corvane/SpatialReference'

/** Properties of a system and its unit, which were determined when it was configured. */
export interface OutputOptions {
  /** Whether this is the map's own system. */
  sameSRWithMap: boolean
  isGeographicCS: boolean
  isProjectedCS: boolean
  /** Whether the readout is in an angular unit or a grid reference. */
  isGeographicUnit: boolean
  isProjectUnit: boolean
  /** The geographic system that a projected one is based on. */
  spheroidCS?: number
  /** The system's own unit. */
  defaultUnit: string
  /** The number of output units in one of the system's own units. */
  unitRate: number
}

/** A coordinate system that users can select, as stored in the configuration. */
export interface OutputSystem {
  wkid: number | string
  label: string
  outputUnit: string
  transformationWkid?: number | string | null
  transformationLabel?: string
  transformForward?: boolean | 'true' | 'false'
  options: OutputOptions
}

/** The keys of the units' texts. Units without a text are shown by their names. */
const textKeys: Record<string, string> = {
  INCHES: 'Inches',
  FOOT: 'Foot',
  FOOT_US: 'Foot_US',
  YARDS: 'Yards',
  MILES: 'Miles',
  NAUTICAL_MILES: 'Nautical_Miles',
  MILLIMETERS: 'Millimeters',
  CENTIMETERS: 'Centimeters',
  METER: 'Meter',
  KILOMETERS: 'Kilometers',
  DECIMETERS: 'Decimeters',
  DECIMAL_DEGREES: 'Decimal_Degrees',
  DEGREE: 'Decimal_Degrees',
  DEGREE_MINUTE_SECONDS: 'Degree_Minutes_Seconds',
  GRAD: 'Grad',
  MGRS: 'MGRS',
  USNG: 'USNG',
}

/** The name of a unit, as users see it. */
export function nameOfUnit(unit: string, nls: Record<string, unknown>): string {
  const text = nls[textKeys[unit.toUpperCase()] ?? '']
  return text ? String(text) : unit.toLowerCase().replaceAll('_', ' ')
}

export function isGridReference(unit: string): boolean {
  return unit === 'MGRS' || unit === 'USNG'
}

/** The ID as a number, or null if it isn't one. All IDs of Web Mercator become 3857. */
export function parseWkid(value: number | string | null | undefined): number | null {
  const wkid = Number.parseInt(String(value), 10)
  if (Number.isNaN(wkid)) return null
  return new SpatialReference(wkid).isWebMercator() ? 3857 : wkid
}
