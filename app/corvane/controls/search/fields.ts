import type FeatureLayer from '../../layers/FeatureLayer'
import kindOf from '../../layers/fieldKinds'
import type { SearchSource } from './types'

/** The field that names a layer's records. */
export function getDisplayField({ displayField, featureLayer: layer }: SearchSource): string {
  const configured = displayField || layer!.displayField
  // Use the layer's capitalization, like the attributes do.
  if (configured) return layer!.getField(configured)?.name ?? configured
  return layer!.fields.find(({ type }) => kindOf(type) === 'string')?.name ?? layer!.objectIdField
}

export function getSearchFields(source: SearchSource): string[] {
  return source.searchFields?.length ? source.searchFields : [getDisplayField(source)]
}

/** The template for record names, such as "${STREET} ${NUMBER}". Undefined if a single field names the records. */
export function getNameTemplate(source: SearchSource, isSuggestion: boolean): string | undefined {
  return (isSuggestion && source.suggestionTemplate) || source.searchTemplate
}

/** The fields that make up a record's name. */
export function getNameFields(source: SearchSource, isSuggestion: boolean): string[] {
  const names = (getNameTemplate(source, isSuggestion) ?? '').matchAll(/\$\{([^{}]+)\}/g)
  const fields = [...names].map(([, name]) => name!.trim())
  return fields.length ? fields : [getDisplayField(source)]
}

export function checkFields(layer: FeatureLayer, names: string[]): void {
  if (!names.every((name) => name === '*' || layer.getField(name)))
    throw new Error('Invalid FeatureLayer field')
}
