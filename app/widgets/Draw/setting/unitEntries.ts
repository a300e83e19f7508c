import { localizeNumber } from 'kesto/utils/texts'
import type { AreaUnit, DistanceUnit } from '../units'
import { areaUnits, distanceUnits } from '../units'
import type texts from './nls/strings.json'

/** A unit as the settings page shows it. */
export interface UnitEntry {
  value: string
  label: string
  abbr: string
  /** How many of these units make a meter or square meter. */
  conversion: string
}

/** The default abbreviation, how many make a meter or square meter, and the decimal places to show for that. */
const details: Record<(DistanceUnit | AreaUnit)['unit'], [abbr: string, factor: number, places?: number]> = {
  KILOMETERS: ['km', 0.001, 3],
  MILES: ['mi', 0.000621, 6],
  METERS: ['m', 1],
  FEET: ['ft', 3.2808, 4],
  YARDS: ['yd', 1.0936133, 7],
  SQUARE_KILOMETERS: ['sq km', 0.000001, 6],
  SQUARE_MILES: ['sq mi', 3.861021, 6],
  ACRES: ['ac', 0.00024710538147, 14],
  HECTARES: ['ha', 0.0001, 4],
  SQUARE_METERS: ['sq m', 1],
  SQUARE_FEET: ['sq ft', 10.763910417, 9],
  SQUARE_YARDS: ['sq yd', 1.19599005, 8],
}

export const listDistanceUnits = (nls: typeof texts) => distanceUnits.map((unit) => toEntry(unit, nls))
export const listAreaUnits = (nls: typeof texts) => areaUnits.map((unit) => toEntry(unit, nls))

function toEntry({ unit, name }: DistanceUnit | AreaUnit, nls: typeof texts): UnitEntry {
  const [defaultAbbr, factor, places] = details[unit]
  // Written out, this factor would be mostly zeros.
  const exponent = unit === 'SQUARE_MILES' ? 'e-7' : ''
  return {
    value: unit,
    label: nls[name],
    abbr: nls[`${name}Abbreviation`] || defaultAbbr,
    conversion: `${localizeNumber(factor, { places })}${exponent}`,
  }
}
