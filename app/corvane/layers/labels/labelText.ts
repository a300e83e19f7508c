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

// Prints read expressions alike: what changes here changes in services/maps/drawing/Labels.ts, too.
const field =
  /\$feature\.([\p{L}\p{N}_]+)|\$feature\[["']([^"']+)["']\]|\[([\p{L}\p{N}_.]+)\]|\{([\p{L}\p{N}_.]+)\}/u
const fields = new RegExp(field, 'gu')
const parts = new RegExp(`"[^"]*"|'[^']*'|${field.source}`, 'gu')
/** What is neither a field nor a text only joins them. */
const joins = /\bCONCAT\b|\breturn\b|[\s+&;]/g

function expressionOf({ labelExpressionInfo: info, labelExpression }: LabelClassJSON): string {
  for (const given of [info?.value, info?.expression, labelExpression]) {
    const expression = given?.replace(/\b\w+\.NewLine\b/g, '"\n"')
    if (!expression) continue
    if (!isJoined(expression) || !expression.replace(parts, '').replace(joins, '')) return expression
    // Nobody runs a program here; where it reads one field alone, that stands for its result.
    const [name, ...others] = new Set(namesIn(expression))
    if (name && !others.length) return `[${name}]`
  }
  return ''
}

function isJoined(expression: string): boolean {
  return /"|\$feature/.test(expression)
}

function namesIn(expression: string): string[] {
  return [...expression.matchAll(fields)].map((found) => found.slice(1, 5).find((name) => name)!)
}

/** What stands beside a feature; nothing for one without a value. */
export default function labelText(
  label: LabelClassJSON,
  attributes: Attributes,
  layer: DescribedFields,
): string {
  const expression = expressionOf(label)
  const fill = (text: string) =>
    text.replace(fields, (whole) => {
      const name = namesIn(whole)[0]!
      const key = name in attributes ? name : keyOf(attributes, name)
      return key ? fieldText(attributes, key, layer) : ''
    })
  const text = isJoined(expression)
    ? (expression.match(parts) ?? [])
        .map((part) => (/^["']/.test(part) ? part.slice(1, -1) : fill(part)))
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
    ...namesIn(expressionOf(label)),
    ...((label.where ?? '').match(/[\p{L}_][\p{L}\p{N}_.]*/gu) ?? []),
  ])
}
