import SpatialReference from 'corvane/SpatialReference'

/** What was found out about a system and its unit when it was configured. */
export interface OutputOptions {
  /** Whether the map's own system goes by the same name. */
  sameSRWithMap: boolean
  isGeographicCS: boolean
  isProjectedCS: boolean
  /** Whether the readout is in an angular unit or a grid reference. */
  isGeographicUnit: boolean
  isProjectUnit: boolean
  /** The geographic system that a projected one stands on. */
  spheroidCS?: number
  /** The system's own unit. */
  defaultUnit: string
  /** Output units in one of the system's own. */
  unitRate: number
}

/** A coordinate system that the readout offers, as the configuration holds it. */
export interface OutputSystem {
  wkid: number | string
  label: string
  outputUnit: string
  transformationWkid?: number | string | null
  transformationLabel?: string
  transformForward?: boolean | 'true' | 'false'
  options: OutputOptions
}

/** The keys of the units' texts; those of other units are not worth a text of their own. */
const texts: Record<string, string> = {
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

/** A unit's name for people. */
export function nameOfUnit(unit: string, nls: Record<string, unknown>): string {
  const text = nls[texts[unit.toUpperCase()] ?? '']
  return text ? String(text) : unit.toLowerCase().replaceAll('_', ' ')
}

export function isGridReference(unit: string): boolean {
  return unit === 'MGRS' || unit === 'USNG'
}

/** The id as a number, one for all ids of web Mercator; null for what names no system. */
export function readWkid(value: number | string | null | undefined): number | null {
  const wkid = Number.parseInt(String(value), 10)
  if (Number.isNaN(wkid)) return null
  return new SpatialReference(wkid).isWebMercator() ? 3857 : wkid
}
