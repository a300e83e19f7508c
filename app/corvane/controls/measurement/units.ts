import { metersOf, squareMetersOf } from '../../geometry/unitCodes'
import jsapi from '../../nls/jsapi'
import units from '../../units'

export type Tool = 'area' | 'distance' | 'location'

/** The text key of each unit and coordinate format, in the order of the menus. */
const textKeys = {
  distance: {
    corvaneMiles: 'NLS_length_miles',
    corvaneKilometers: 'NLS_length_kilometers',
    corvaneFeet: 'NLS_length_feet',
    corvaneMeters: 'NLS_length_meters',
    corvaneYards: 'NLS_length_yards',
    corvaneNauticalMiles: 'NLS_length_nautical_miles',
  },
  area: {
    corvaneAcres: 'NLS_area_acres',
    corvaneSquareMiles: 'NLS_area_sq_miles',
    corvaneSquareKilometers: 'NLS_area_sq_kilometers',
    corvaneHectares: 'NLS_area_hectares',
    corvaneSquareYards: 'NLS_area_sq_yards',
    corvaneSquareFeet: 'NLS_area_sq_feet',
    corvaneSquareMeters: 'NLS_area_sq_meters',
    corvaneSquareNauticalMiles: 'NLS_area_sq_nautical_miles',
  },
  location: {
    corvaneDecimalDegrees: 'NLS_decimal_degrees',
    corvaneDegreeMinuteSeconds: 'NLS_deg_min_sec',
    corvaneMGRS: 'NLS_MGRS',
    corvaneUSNG: 'NLS_USNG',
    corvaneUTM: 'NLS_UTM',
    corvaneGeoRef: 'NLS_GeoRef',
    corvaneGARS: 'NLS_GARS',
    corvaneDDM: 'NLS_DDM',
    corvaneDD: 'NLS_DD',
  },
} as const satisfies Record<Tool, Record<string, keyof typeof jsapi.widgets.measurement>>

/** Only offered if they are set as the default. */
const hiddenUnits = ['corvaneSquareNauticalMiles', 'corvaneDDM', 'corvaneDD']

/** The units or formats in a tool's menu. */
export function getUnits(tool: Tool, selected: string, hasService: boolean): string[] {
  return Object.keys(textKeys[tool]).filter(
    (unit) =>
      (unit === selected || !hiddenUnits.includes(unit)) &&
      (tool !== 'location' || hasService || !isServiceFormat(unit)),
  )
}

export function getUnitName(tool: Tool, unit: string): string {
  const keys: Record<string, keyof typeof jsapi.widgets.measurement> = textKeys[tool]
  const key = keys[unit]
  return key ? jsapi.widgets.measurement[key] : ''
}

/** Whether a coordinate format requires the geometry service. */
export function isServiceFormat(format: string): boolean {
  return format !== units.DECIMAL_DEGREES && format !== units.DEGREE_MINUTE_SECONDS
}

/** Converts miles or acres to another unit. */
export function convert(value: number, tool: Tool, unit: string): number {
  return tool === 'area'
    ? (value * squareMetersOf(units.ACRES)!) / squareMetersOf(unit)!
    : (value * metersOf(units.MILES)!) / metersOf(unit)!
}
