import portalUtils from 'kesto/portalUtils'

/** The default unit for lengths, which depends on the settings of the user or the portal. */
export default async function getDefaultLengthUnit(portalUrl = ''): Promise<string> {
  const units = await portalUtils.getUnits(portalUrl)
  return units === 'english' ? 'corvaneMiles' : 'corvaneKilometers'
}
