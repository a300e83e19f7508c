import type { Place } from './Place'

/** The name of a place, followed by its address and area as on an envelope. */
export default function textOf(place: Place): string {
  const { kind, name, address, area } = place
  const { city, region, regionCode, postal, countryName } = area
  if (kind === 'country' || kind === 'coordinates') return name
  if (kind === 'region') return join([name, countryName])
  if (kind === 'city') return join([name, region === name ? '' : region, countryName])
  return join([name, address, city, join([regionCode, postal], ' ')])
}

function join(parts: (string | undefined)[], separator = ', '): string {
  return parts.filter(Boolean).join(separator)
}
