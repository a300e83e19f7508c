import type FeatureLayer from '../../layers/FeatureLayer'
import kindOf from '../../layers/fieldKinds'
import type { SearchSource } from './types'

/** The field that names a layer's records. */
export function displayFieldOf({ displayField, featureLayer: layer }: SearchSource): string {
  const named = displayField || layer!.displayField
  // Use the layer's capitalization, like the attributes do.
  if (named) return layer!.getField(named)?.name ?? named
  return layer!.fields.find(({ type }) => kindOf(type) === 'string')?.name ?? layer!.objectIdField
}

export function searchFieldsOf(source: SearchSource): string[] {
  return source.searchFields?.length ? source.searchFields : [displayFieldOf(source)]
}

/** The template for record names, such as "${STREET} ${NUMBER}". Undefined if a single field names the records. */
export function templateOf(source: SearchSource, isSuggestion: boolean): string | undefined {
  return (isSuggestion && source.suggestionTemplate) || source.searchTemplate
}

/** The fields that make up a record's name. */
export function namingFields(source: SearchSource, isSuggestion: boolean): string[] {
  const names = (templateOf(source, isSuggestion) ?? '').matchAll(/\$\{([^{}]+)\}/g)
  const fields = [...names].map(([, name]) => name!.trim())
  return fields.length ? fields : [displayFieldOf(source)]
}

export function checkFields(layer: FeatureLayer, names: string[]): void {
  if (!names.every((name) => name === '*' || layer.getField(name)))
    throw new Error('Invalid FeatureLayer field')
}
