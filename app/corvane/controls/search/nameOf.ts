import type Geometry from '../../geometry/Geometry'
import type Point from '../../geometry/Point'
import type { Attributes } from '../../graphic'
import { substitute } from '../../lang'
import fieldText from '../../layers/fieldText'
import { namingFields, templateOf } from './fields'
import type { SearchSource } from './types'

/** Names a layer's record, with values formatted for the user. */
export function nameOfRecord(attributes: Attributes, source: SearchSource, isSuggestion: boolean): string {
  const textOf = (field: string) =>
    fieldText(attributes, field, source.featureLayer, { digitSeparator: false })
  const fields = namingFields(source, isSuggestion)
  const template = templateOf(source, isSuggestion)
  if (!template) return textOf(fields[0]!)
  return substitute(Object.fromEntries(fields.map((field) => [field, textOf(field)])), template)
}

/** What a geocoding service returns to describe a place. */
interface NamedPlace {
  address?: string | Record<string, unknown>
  name?: string
}

/** Names a place by the first of these that is available: template, name, matched address, address, coordinates. */
export function nameOfPlace(
  { address, name }: NamedPlace,
  attributes: Attributes,
  geometry: Geometry | null,
  source?: SearchSource,
): string {
  if (address && source?.searchTemplate) {
    const text = substitute(Object(address), source.searchTemplate)
    const whole = typeof address === 'object' && address['Match_addr']
    // For a town, the template's text would start with a comma, because there is no street.
    return whole && /^\s*,/.test(text) ? String(whole) : text
  }
  if (name) return name
  const { Match_addr: match, Addr_type: type, StAddr: street, City: city } = attributes
  if (match) return type === 'POI' && street && city ? `${match} - ${street}, ${city}` : String(match)
  if (typeof address === 'string' && address) return address
  // A town has no street address, but a matched address.
  const own = typeof address === 'object' && (address?.['Address'] || address?.['Match_addr'])
  if (own) return String(own)
  const { x, y } = (geometry ?? {}) as Partial<Point>
  return x == null ? '' : `${x},${y}`
}
