import metresOf from 'rules/units/metresOf'
import type { Attributes } from '../../graphic'
import jsapi from '../../nls/jsapi'
import type { NetworkAttribute } from '../../tasks/NAServiceDescription'
import type TravelMode from '../../tasks/TravelMode'
import { formatDistance, formatTime, plainNumber, together } from './measures'

const { toNearbyStops } = jsapi.widgets.directions

/** The length and time of a route for a travel mode. Without one, all totals that the service calculates. */
export default function costText(
  totals: Attributes,
  network: readonly NetworkAttribute[],
  { travelMode, unit }: { travelMode: TravelMode | string | null; unit: string },
): string {
  const costs = network.filter(({ usageType }) => usageType === 'corvaneNAUTCost')
  const unitsOf = (name: string) => costs.find((cost) => cost.name === name)?.units ?? ''
  const total = (name: string | undefined) => Number(totals[`Total_${name}`] ?? Number.NaN)
  if (travelMode && typeof travelMode === 'object') {
    const { name, distanceAttributeName: distance, timeAttributeName: time } = travelMode
    const length = Number.isFinite(total(distance))
      ? formatDistance(total(distance), { unit, from: unitsOf(distance ?? '') })
      : ''
    return `${name} ${toNearbyStops}: ${together(length, formatTime(total(time)))}`
  }
  const texts = Object.keys(totals).flatMap((key) => {
    const name = key.replace(/^Total_/, '')
    const units = unitsOf(name)
    if (key === name || !units) return []
    if (units === 'corvaneNAUMinutes') return formatTime(total(name))
    return `${plainNumber(total(name), 3)} ${units.replace('corvaneNAU', '').toLowerCase()}`
  })
  const all = together(...texts)
  return all && `${toNearbyStops}: ${all}`
}

/** Whether a network attribute is measured in time or distance. The icon of a travel mode depends on this. */
export function kindOfUnits(units: string | undefined): 'Time' | 'Distance' | '' {
  if (/^corvaneNAU(Days|Hours|Minutes|Seconds)$/.test(units ?? '')) return 'Time'
  return metresOf(units ?? '') || /DecimalDegrees/.test(units ?? '') ? 'Distance' : ''
}
