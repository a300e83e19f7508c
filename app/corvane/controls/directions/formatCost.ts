import metersOf from 'rules/units/metersOf'
import type { Attributes } from '../../graphic'
import jsapi from '../../nls/jsapi'
import type { NetworkAttribute } from '../../tasks/NAServiceDescription'
import type TravelMode from '../../tasks/TravelMode'
import { formatDistance, formatNumber, formatTime, joinWithDots } from './measures'

const { toNearbyStops } = jsapi.widgets.directions

/** The length and time of a route for a travel mode. Without one, all totals that the service calculates. */
export default function formatCost(
  totals: Attributes,
  networkAttributes: readonly NetworkAttribute[],
  { travelMode, unit }: { travelMode: TravelMode | string | null; unit: string },
): string {
  const costs = networkAttributes.filter(({ usageType }) => usageType === 'corvaneNAUTCost')
  const getUnits = (name: string) => costs.find((cost) => cost.name === name)?.units ?? ''
  const getTotal = (name: string | undefined) => Number(totals[`Total_${name}`] ?? Number.NaN)
  if (travelMode && typeof travelMode === 'object') {
    const { name, distanceAttributeName: distanceName, timeAttributeName: timeName } = travelMode
    const length = Number.isFinite(getTotal(distanceName))
      ? formatDistance(getTotal(distanceName), { unit, from: getUnits(distanceName ?? '') })
      : ''
    return `${name} ${toNearbyStops}: ${joinWithDots(length, formatTime(getTotal(timeName)))}`
  }
  const texts = Object.keys(totals).flatMap((key) => {
    const name = key.replace(/^Total_/, '')
    const units = getUnits(name)
    if (key === name || !units) return []
    if (units === 'corvaneNAUMinutes') return formatTime(getTotal(name))
    return `${formatNumber(getTotal(name), 3)} ${units.replace('corvaneNAU', '').toLowerCase()}`
  })
  const joined = joinWithDots(...texts)
  return joined && `${toNearbyStops}: ${joined}`
}

/** Whether a network attribute is measured in time or distance. The icon of a travel mode depends on this. */
export function kindOfUnits(units: string | undefined): 'Time' | 'Distance' | '' {
  if (/^corvaneNAU(Days|Hours|Minutes|Seconds)$/.test(units ?? '')) return 'Time'
  return metersOf(units ?? '') || /DecimalDegrees/.test(units ?? '') ? 'Distance' : ''
}
