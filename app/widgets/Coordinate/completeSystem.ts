import srUtils from 'kesto/SpatialReference/srUtils'
import type { OutputSystem } from './OutputSystem'

export type IncompleteSystem = Pick<OutputSystem, 'wkid'> & Partial<OutputSystem>

/** Adds the properties that follow from a system's ID and output unit. The default unit is the system's own. */
export default function completeSystem(system: IncompleteSystem, mapWkid: number): OutputSystem {
  const wkid = srUtils.standardizeWkid(system.wkid)
  const defaultUnit = srUtils.getCSUnit(wkid) ?? ''
  const isKnownUnit = (unit = '') => srUtils.isProjectUnit(unit) || srUtils.isGeographicUnit(unit)
  const outputUnit = isKnownUnit(system.outputUnit) ? system.outputUnit! : defaultUnit
  const isProjectedCS = !!srUtils.isProjectedCS(wkid)
  const isGeographicUnit = srUtils.isGeographicUnit(outputUnit)
  const spheroidCS = isProjectedCS ? srUtils.getGeoCSByProj(wkid) : wkid
  // Angles are in the unit of the underlying geographic system, which is usually degrees.
  const sourceUnit = isProjectedCS && isGeographicUnit ? srUtils.getCSUnit(spheroidCS ?? 0) : defaultUnit
  return {
    ...system,
    wkid,
    label: system.label ?? srUtils.getSRLabel(wkid) ?? '',
    outputUnit,
    options: {
      sameSRWithMap: !!srUtils.isSameSR(wkid, srUtils.standardizeWkid(mapWkid)),
      isGeographicCS: !!srUtils.isGeographicCS(wkid),
      isProjectedCS,
      isGeographicUnit,
      isProjectUnit: srUtils.isProjectUnit(outputUnit),
      spheroidCS,
      defaultUnit,
      unitRate: srUtils.getUnitRate(sourceUnit ?? defaultUnit, outputUnit),
    },
  }
}
