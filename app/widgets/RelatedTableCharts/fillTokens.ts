import type { Attributes } from 'corvane/graphic'
import fieldText, { type DescribedFields } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'

/**
 * Replaces "{FIELD}" tokens in a text with a feature's values. Tokens without a value are removed, and braces that
 * don't enclose a token stay. `write` converts each value for its position in the text, such as by escaping it.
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
