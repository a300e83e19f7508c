/** A unit's code or its name. */
export type Unit = number | string

const [foot, yard, mile, nauticalMile, surveyFoot] = [0.3048, 0.9144, 1609.344, 1852, 1200 / 3937]

/** The length of linear units in meters, by all names that requests use. */
const lengths = new Map(
  Object.entries({
    9001: 1,
    9002: foot,
    9003: surveyFoot,
    9014: 1.8288,
    9030: nauticalMile,
    9035: 5280 * surveyFoot,
    9036: 1000,
    9093: mile,
    9096: yard,
    109005: 0.1,
    109006: 0.01,
    109007: 0.001,
    109008: 0.0254,
    109009: surveyFoot / 12,
    corvaneMillimeters: 0.001,
    corvaneCentimeters: 0.01,
    corvaneDecimeters: 0.1,
    corvaneMeters: 1,
    corvaneKilometers: 1000,
    corvaneInches: 0.0254,
    corvaneFeet: foot,
    corvaneYards: yard,
    corvaneMiles: mile,
    corvaneNauticalMiles: nauticalMile,
    corvanePoints: 0.0254 / 72,
    corvaneSRUnit_Meter: 1,
    corvaneSRUnit_Kilometer: 1000,
    corvaneSRUnit_Foot: foot,
    corvaneSRUnit_StatuteMile: mile,
    corvaneSRUnit_NauticalMile: nauticalMile,
    corvaneSRUnit_USNauticalMile: nauticalMile,
  }),
)

/** The size of area units in square meters. */
const areas = new Map(
  Object.entries({
    109401: 10_000,
    109402: 43_560 * foot ** 2,
    109403: 100,
    109404: 1,
    109405: foot ** 2,
    109406: surveyFoot ** 2,
    109409: nauticalMile ** 2,
    109413: mile ** 2,
    109414: 1e6,
    109439: mile ** 2,
    109442: yard ** 2,
    corvaneAcres: 43_560 * foot ** 2,
    corvaneAres: 100,
    corvaneHectares: 10_000,
    corvaneSquareMillimeters: 1e-6,
    corvaneSquareCentimeters: 1e-4,
    corvaneSquareDecimeters: 1e-2,
    corvaneSquareMeters: 1,
    corvaneSquareKilometers: 1e6,
    corvaneSquareInches: 0.0254 ** 2,
    corvaneSquareFeet: foot ** 2,
    corvaneSquareYards: yard ** 2,
    corvaneSquareMiles: mile ** 2,
    corvaneSquareNauticalMiles: nauticalMile ** 2,
  }),
)

/** Undefined if it isn't a linear unit. Network services use names such as "corvaneNAUMiles". */
export default function metersOf(unit: Unit): number | undefined {
  return lengths.get(String(unit).replace(/^corvaneNAU/, 'corvane'))
}

export function squareMetersOf(unit: Unit): number | undefined {
  return areas.get(String(unit))
}
