import kindOf, { type FieldKind } from 'corvane/layers/fieldKinds'
import type { LayerDefinition } from '../ValueFormatter'

export interface FieldChoice {
  name: string
  alias: string
}

export interface LayerFields extends LayerDefinition {
  name?: string
}

/** The fields of these kinds, in the layer's order and with their aliases. */
export function fieldsOfKinds({ fields }: LayerFields, ...kinds: FieldKind[]): FieldChoice[] {
  return (fields ?? [])
    .filter(({ type }) => type && kinds.includes(kindOf(type)))
    .map(({ name, alias }) => ({ name, alias: alias || name }))
}

export const valueFieldsOf = (layer: LayerFields) => fieldsOfKinds(layer, 'number')
export const categoryFieldsOf = (layer: LayerFields) => fieldsOfKinds(layer, 'string', 'date', 'number')

/** Leaves out GUIDs, because they mean nothing to users. */
export function labelFieldsOf(layer: LayerFields): FieldChoice[] {
  const fields = layer.fields?.filter(({ type }) => !/(GlobalID|GUID)$/.test(type ?? ''))
  return fieldsOfKinds({ ...layer, fields }, 'string', 'id', 'date', 'number')
}
