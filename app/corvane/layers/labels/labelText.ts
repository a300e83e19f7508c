import type { Attributes } from '../../graphic'
import type { SymbolJSON } from '../../symbols/MapSymbol'
import fieldText, { type DescribedFields } from '../fieldText'

/** How some features of a layer are named on the map, in the services' words. */
export interface LabelClassJSON {
  /** Such as "[NAME]", or texts in quotes and fields that are joined by signs. */
  labelExpression?: string
  /** With the fields in braces. */
  labelExpressionInfo?: { value?: string; expression?: string }
  labelPlacement?: string
  symbol?: SymbolJSON | null
  where?: string | null
  minScale?: number
  maxScale?: number
}

const field = /\$feature\.(\w+)|\$feature\[["']([^"']+)["']\]|\[([\w.]+)\]|\{([\w.]+)\}/
const fields = new RegExp(field, 'g')
const parts = new RegExp(`"[^"]*"|${field.source}`, 'g')

function expressionOf({ labelExpressionInfo, labelExpression }: LabelClassJSON): string {
  return labelExpressionInfo?.value ?? labelExpressionInfo?.expression ?? labelExpression ?? ''
}

/** What stands beside a feature; nothing for one without a value. */
export default function labelText(
  label: LabelClassJSON,
  attributes: Attributes,
  layer: DescribedFields,
): string {
  const expression = expressionOf(label)
  const fill = (text: string) =>
    text.replace(fields, (_, ...names: (string | undefined)[]) => {
      const name = names.slice(0, 4).find((name) => name) ?? ''
      const key = name in attributes ? name : keyOf(attributes, name)
      return key ? fieldText(attributes, key, layer) : ''
    })
  // What is neither a field nor a text only joins them.
  const isJoined = /"|\$feature/.test(expression)
  const text = isJoined
    ? (expression.match(parts) ?? [])
        .map((part) => (part.startsWith('"') ? part.slice(1, -1) : fill(part)))
        .join('')
    : fill(expression)
  return text.trim()
}

function keyOf(attributes: Attributes, name: string): string | undefined {
  return Object.keys(attributes).find((key) => key.toLowerCase() === name.toLowerCase())
}

/** The fields that labels look at. */
export function labelFields(labels: LabelClassJSON[] | null): string[] {
  return (labels ?? []).flatMap((label) => [
    ...[...expressionOf(label).matchAll(fields)].flatMap((found) => found.slice(1, 5).filter((name) => name)),
    ...((label.where ?? '').match(/\b[A-Za-z_]\w*\b/g) ?? []),
  ])
}
