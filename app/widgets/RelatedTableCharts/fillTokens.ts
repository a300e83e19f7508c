import type { Attributes } from 'corvane/graphic'
import fieldText, { type DescribedFields } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'

/**
 * A text with the values of a feature in the place of its "{FIELD}" tokens; what the feature doesn't have leaves
 * nothing, and a brace that opens no token stays. `write` makes what stands in the text of a value.
 */
export default function fillTokens(
  text: string,
  attributes: Attributes,
  fields: DescribedFields['fields'],
  write: (value: string, markup: string, at: number) => string = (value) => value,
): string {
  return withLayerFieldNames(text, Object.keys(attributes)).replace(
    /\{([^{}]*)\}/g,
    (_, name: string, at: number, whole: string) => write(fieldText(attributes, name, { fields }), whole, at),
  )
}
