import fieldNameMatcher from 'rules/fields/fieldNameMatcher'
import { nameIn } from 'rules/records/keys'
import type { Described } from 'rules/records/readRecords'
import renamed from 'rules/records/renamed'
import valuesByType from 'rules/records/valuesByType'
import { urlToObject } from '../urlUtils'
import type { FeatureSetJSON, FoundFeatures } from './FeatureSet'

interface Description extends Described {
  objectIdField?: string | null
  fields?: { name: string; type: string }[] | null
  relationships?: { id: number; relatedTableId: number }[] | null
}

/** The descriptions that services have returned for their layers. */
const descriptions = new Map<string, Description>()

export function rememberDescription(url: string, description: Description | null): void {
  if (description?.fields) descriptions.set(placeOf(url), description)
}

export function descriptionOf(url: string): Description | undefined {
  return descriptions.get(placeOf(url))
}

const placeOf = (url: string) => urlToObject(url).path.replace(/\/+$/, '')

/** The URL of the table that a relationship leads to; empty if it isn't known. */
export function relatedUrl(url: string, relationshipId: number | null): string {
  const related = descriptionOf(url)?.relationships?.find(({ id }) => id === relationshipId)
  // Keep the URL's parameters: they are for the whole service, such as a token.
  return related ? url.replace(/[^/?#]+\/*(?=[?#]|$)/, String(related.relatedTableId)) : ''
}

/** The field that identifies a layer's records. Some services don't reveal it. */
export function keyIn({ objectIdField, fields }: Description): string | undefined {
  return objectIdField || fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name
}

/** The page's name for an ID field that isn't known. */
export const usualKey = 'OBJECTID'

/** Gives the fields in a response the names and types from the layer's description. Capitalization may differ. */
export function inOwnNames<Answer extends FeatureSetJSON>(answer: Answer, url: string, key = ''): Answer {
  const description = descriptionOf(url) ?? {}
  const fields = description.fields ?? []
  const described = fieldNameMatcher(fields.map(({ name }) => name))
  const named = renamed(answer, (name) => (name === key ? (keyIn(description) ?? usualKey) : described(name)))
  const typed = [...fields, ...(named.fields ?? [])]
  return { ...named, features: named.features && valuesByType(named.features, typed) }
}

/** Like `inOwnNames`, but the records always have an ID field, even if the service doesn't return one. */
export default function inOwnWords(answer: FoundFeatures, url: string): FoundFeatures {
  const description = descriptionOf(url)
  const [first] = answer.features
  if (!description || !first?.attributes) return inOwnNames(answer, url)
  const described = keyIn(description)
  const own = nameIn(first, described) || nameIn(first, answer.objectIdFieldName)
  const named = inOwnNames(answer, url, own)
  if (described || own) return named
  const fields = named.fields?.filter(({ type }) => type !== 'corvaneFieldTypeOID')
  return { ...named, objectIdFieldName: undefined, fields, features: numbered(named.features, placeOf(url)) }
}

const numbers = new Map<string, Map<string, number>>()

/**
 * Gives records IDs. A record with the same attributes and geometry gets the same ID again. IDs are negative, because
 * the service doesn't know them.
 */
function numbered(features: FoundFeatures['features'], place: string): FoundFeatures['features'] {
  const known = numbers.get(place) ?? new Map<string, number>()
  numbers.set(place, known)
  const copies = new Map<string, number>()
  return features.map((feature) => {
    const text = JSON.stringify([feature.attributes, feature.geometry])
    const copy = copies.get(text) ?? 0
    copies.set(text, copy + 1)
    const name = copy ? `${text}${copy}` : text
    const id = known.get(name) ?? -known.size - 1
    known.set(name, id)
    return { ...feature, attributes: { [usualKey]: id, ...feature.attributes } }
  })
}
