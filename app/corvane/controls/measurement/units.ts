import { metresOf, squareMetresOf } from '../../geometry/unitCodes'
import jsapi from '../../nls/jsapi'
import units from '../../units'

export type Tool = 'area' | 'distance' | 'location'

/** Every unit and format, by the key of its name, in the order of the menus. */
const names = {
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

/** Offered only where somebody has chosen them as the first. */
const unlisted = ['corvaneSquareNauticalMiles', 'corvaneDDM', 'corvaneDD']

/** What a tool's menu offers. */
export function unitsOf(tool: Tool, chosen: string, hasService: boolean): string[] {
  return Object.keys(names[tool]).filter(
    (unit) =>
      (unit === chosen || !unlisted.includes(unit)) &&
      (tool !== 'location' || hasService || !isAdvanced(unit)),
  )
}

export function nameOf(tool: Tool, unit: string): string {
  const keys: Record<string, keyof typeof jsapi.widgets.measurement> = names[tool]
  const key = keys[unit]
  return key ? jsapi.widgets.measurement[key] : ''
}

/** Whether places in this format come from the geometry service. */
export function isAdvanced(format: string): boolean {
  return format !== units.DECIMAL_DEGREES && format !== units.DEGREE_MINUTE_SECONDS
}

/** Miles or acres in another unit. */
export function convert(value: number, tool: Tool, unit: string): number {
  return tool === 'area'
    ? (value * squareMetresOf(units.ACRES)!) / squareMetresOf(unit)!
    : (value * metresOf(units.MILES)!) / metresOf(unit)!
}
