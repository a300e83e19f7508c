import type { Attributes } from 'corvane/graphic'
import fieldText, { type DescribedFields } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'

/**
 * Replaces "{FIELD}" tokens in a text with a feature's values. Tokens without a value are removed, and braces that
 * don't enclose a token stay. `format` converts each value for its position in the text, such as by escaping it.
 */
export default function fillTokens(
  text: string,
  attributes: Attributes,
  fields: DescribedFields['fields'],
  format: (value: string, markup: string, offset: number) => string = (value) => value,
): string {
  return withLayerFieldNames(text, Object.keys(attributes)).replace(
    /\{([^{}]*)\}/g,
    (_, name: string, offset: number, markup: string) =>
      format(fieldText(attributes, name, { fields }), markup, offset),
  )
}
