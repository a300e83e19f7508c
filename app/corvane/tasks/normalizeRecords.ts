import fieldNameMatcher from 'rules/fields/fieldNameMatcher'
import convertValues from 'rules/records/convertValues'
import { nameIn } from 'rules/records/keys'
import type { LayerInfo } from 'rules/records/readRecords'
import renameFields from 'rules/records/renameFields'
import { urlToObject } from '../urlUtils'
import type { FeatureSetJSON, FoundFeatures } from './FeatureSet'

interface Description extends LayerInfo {
  objectIdField?: string | null
  fields?: { name: string; type: string }[] | null
  relationships?: { id: number; relatedTableId: number }[] | null
}

/** The descriptions that services have returned for their layers. */
const descriptions = new Map<string, Description>()

export function cacheDescription(url: string, description: Description | null): void {
  if (description?.fields) descriptions.set(getPath(url), description)
}

export function descriptionOf(url: string): Description | undefined {
  return descriptions.get(getPath(url))
}

const getPath = (url: string) => urlToObject(url).path.replace(/\/+$/, '')

/** The URL of the table that a relationship leads to; empty if it isn't known. */
export function relatedUrl(url: string, relationshipId: number | null): string {
  const related = descriptionOf(url)?.relationships?.find(({ id }) => id === relationshipId)
  // Keep the URL's parameters: they are for the whole service, such as a token.
  return related ? url.replace(/[^/?#]+\/*(?=[?#]|$)/, String(related.relatedTableId)) : ''
}

/** The field that identifies a layer's records. Some services don't reveal it. */
export function getIdField({ objectIdField, fields }: Description): string | undefined {
  return objectIdField || fields?.find(({ type }) => type === 'corvaneFieldTypeOID')?.name
}

/** The page's name for an ID field that isn't known. */
export const defaultIdField = 'OBJECTID'

/** Gives the fields in a response the names and types from the layer's description. Capitalization may differ. */
export function normalizeFields<ResponseJSON extends FeatureSetJSON>(
  response: ResponseJSON,
  url: string,
  responseIdField = '',
): ResponseJSON {
  const description = descriptionOf(url) ?? {}
  const fields = description.fields ?? []
  const getName = fieldNameMatcher(fields.map(({ name }) => name))
  const renamed = renameFields(response, (name) =>
    name === responseIdField ? (getIdField(description) ?? defaultIdField) : getName(name),
  )
  const typedFields = [...fields, ...(renamed.fields ?? [])]
  return { ...renamed, features: renamed.features && convertValues(renamed.features, typedFields) }
}

/** Like `normalizeFields`, but the records always have an ID field, even if the service doesn't return one. */
export default function normalizeRecords(response: FoundFeatures, url: string): FoundFeatures {
  const description = descriptionOf(url)
  const [first] = response.features
  if (!description || !first?.attributes) return normalizeFields(response, url)
  const idField = getIdField(description)
  const responseIdField = nameIn(first, idField) || nameIn(first, response.objectIdFieldName)
  const normalized = normalizeFields(response, url, responseIdField)
  if (idField || responseIdField) return normalized
  const fields = normalized.fields?.filter(({ type }) => type !== 'corvaneFieldTypeOID')
  return {
    ...normalized,
    objectIdFieldName: undefined,
    fields,
    features: addIds(normalized.features, getPath(url)),
  }
}

const idsByLayer = new Map<string, Map<string, number>>()

/**
 * Gives records IDs. A record with the same attributes and geometry gets the same ID again. IDs are negative, because
 * the service doesn't know them.
 */
function addIds(features: FoundFeatures['features'], layerPath: string): FoundFeatures['features'] {
  const ids = idsByLayer.get(layerPath) ?? new Map<string, number>()
  idsByLayer.set(layerPath, ids)
  const copyCounts = new Map<string, number>()
  return features.map((feature) => {
    const text = JSON.stringify([feature.attributes, feature.geometry])
    const copyIndex = copyCounts.get(text) ?? 0
    copyCounts.set(text, copyIndex + 1)
    const key = copyIndex ? `${text}${copyIndex}` : text
    const id = ids.get(key) ?? -ids.size - 1
    ids.set(key, id)
    return { ...feature, attributes: { [defaultIdField]: id, ...feature.attributes } }
  })
}
