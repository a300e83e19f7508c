import units from 'corvane/units'
import portalUtils from 'kesto/portalUtils'

/** The widget's options for the measurement control. The two units apply only if both are set. */
export interface MeasurementConfig extends Record<string, unknown> {
  defaultLengthUnit?: string
  defaultAreaUnit?: string
}

const english = { defaultLengthUnit: units.MILES, defaultAreaUnit: units.SQUARE_MILES }
const metric = { defaultLengthUnit: units.KILOMETERS, defaultAreaUnit: units.SQUARE_KILOMETERS }

/** Sets both units to those of the user or the portal, unless both are already set. */
export async function setUnits(measurement: MeasurementConfig, portalUrl = ''): Promise<void> {
  if (measurement.defaultLengthUnit && measurement.defaultAreaUnit) return
  const system = await portalUtils.getUnits(portalUrl).catch((error) => {
    console.error(error)
    return 'english'
  })
  Object.assign(measurement, system === 'english' ? english : metric)
}
