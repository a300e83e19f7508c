import type Geometry from '../../geometry/Geometry'
import type Point from '../../geometry/Point'
import type { Attributes } from '../../graphic'
import { substitute } from '../../lang'
import fieldText from '../../layers/fieldText'
import { getNameFields, getNameTemplate } from './fields'
import type { SearchSource } from './types'

/** Names a layer's record, with values formatted for the user. */
export function getRecordName(attributes: Attributes, source: SearchSource, isSuggestion: boolean): string {
  const getText = (field: string) =>
    fieldText(attributes, field, source.featureLayer, { digitSeparator: false })
  const fields = getNameFields(source, isSuggestion)
  const template = getNameTemplate(source, isSuggestion)
  if (!template) return getText(fields[0]!)
  return substitute(Object.fromEntries(fields.map((field) => [field, getText(field)])), template)
}

/** What a geocoding service returns to describe a place. */
interface NamedPlace {
  address?: string | Record<string, unknown>
  name?: string
}

/** Names a place by the first of these that is available: template, name, matched address, address, coordinates. */
export function getPlaceName(
  { address, name }: NamedPlace,
  attributes: Attributes,
  geometry: Geometry | null,
  source?: SearchSource,
): string {
  if (address && source?.searchTemplate) {
    const text = substitute(Object(address), source.searchTemplate)
    const matchedAddress = typeof address === 'object' && address['Match_addr']
    // For a town, the template's text would start with a comma, because there is no street.
    return matchedAddress && /^\s*,/.test(text) ? String(matchedAddress) : text
  }
  if (name) return name
  const { Match_addr: match, Addr_type: type, StAddr: street, City: city } = attributes
  if (match) return type === 'POI' && street && city ? `${match} - ${street}, ${city}` : String(match)
  if (typeof address === 'string' && address) return address
  // A town has no street address, but a matched address.
  const addressText = typeof address === 'object' && (address?.['Address'] || address?.['Match_addr'])
  if (addressText) return String(addressText)
  const { x, y } = (geometry ?? {}) as Partial<Point>
  return x == null ? '' : `${x},${y}`
}
