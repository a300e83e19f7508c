import portalUtils from 'kesto/portalUtils'

/** The unit of lengths where none is configured: that of the user or the portal. */
export default async function usualLengthUnit(portalUrl = ''): Promise<string> {
  const units = await portalUtils.getUnits(portalUrl)
  return units === 'english' ? 'corvaneMiles' : 'corvaneKilometers'
}
