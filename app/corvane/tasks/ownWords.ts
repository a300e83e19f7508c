import { nameIn } from 'rules/records/keys'
import type { Described } from 'rules/records/readRecords'
import { urlToObject } from '../urlUtils'
import type { FoundFeatures } from './FeatureSet'

interface Description extends Described {
  objectIdField?: string | null
  fields?: { name: string; type: string }[] | null
}

/** What services have said of their layers. */
const descriptions = new Map<string, Description>()

export function rememberDescription(url: string, description: Description | null): void {
  if (description?.fields) descriptions.set(placeOf(url), description)
}

export function descriptionOf(url: string): Description | undefined {
  return descriptions.get(placeOf(url))
}

const placeOf = (url: string) => urlToObject(url).path.replace(/\/+$/, '')

/** The field by which a layer's records are told apart; some services keep it to themselves. */
export function keyIn({ objectIdField, fields }: Description): string | undefined {
  return objectIdField || fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name
}

/** What the page calls one that nobody knows. */
export const usualKey = 'OBJECTID'

/** An answer that calls the records' key what the layer's description does; where that has none, each gets one. */
export default function inOwnWords(answer: FoundFeatures, url: string): FoundFeatures {
  const description = descriptionOf(url)
  const [first] = answer.features
  if (!description || !first?.attributes) return answer
  const described = keyIn(description)
  const own = nameIn(first, described ?? answer.objectIdFieldName)
  if (!described && !own) {
    const fields = answer.fields?.filter(({ type }) => type !== 'corvaneFieldTypeOID')
    const features = numbered(answer.features, placeOf(url))
    return { ...answer, objectIdFieldName: undefined, fields, features }
  }
  const key = described ?? usualKey
  if (!own || own === key) return answer
  const fields = answer.fields?.map((field) => (field.name === own ? { ...field, name: key } : field))
  const features = answer.features.map(({ attributes, ...feature }) => {
    const { [own]: id, ...values } = attributes ?? {}
    return { ...feature, attributes: { [key]: id, ...values } }
  })
  return { ...answer, objectIdFieldName: key, fields, features }
}

const numbers = new Map<string, Map<string, number>>()

/** By what it says and where it lies, a record is known again. The service knows nothing of these: none is above zero. */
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
