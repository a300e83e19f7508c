import fieldText from '../fields/fieldText'
import { type DescribedFields, fieldOf } from '../fields/getCodedValueName'
import keyIn from '../fields/keyIn'
import type { LocaleOptions } from '../texts/formats'
import readWhere from '../where/readWhere'

/** How services describe the labels of some features. */
export interface LabelClass {
  /** Such as "[NAME]", or fields and quoted text joined by operators. */
  labelExpression?: string
  /** The newer form, with fields in braces. */
  labelExpressionInfo?: { value?: string; expression?: string }
  /** The condition that labeled features meet. */
  where?: string | null
}

type Attributes = Record<string, unknown>
/** Literal text, or the field whose value goes here. */
type Part = string | { field: string }

/** Returns a function that gives a feature's label: empty if the feature doesn't match `where` or has no value. */
export default function readLabel(
  label: LabelClass,
  layer: DescribedFields,
  localeOptions: LocaleOptions,
): (attributes: Attributes) => string {
  const matchesFilter = readWhere(label.where ?? '', layer.fields ?? [])
  const parts = partsOf(label)
  const valueText = (attributes: Attributes, field: string) =>
    fieldText(attributes, keyIn(attributes, field) ?? '', layer, localeOptions)
  const textOf = (attributes: Attributes, part: Part) =>
    typeof part === 'string'
      ? part.replace(bracketPattern, (text, name) =>
          fieldOf(layer.fields, name) ? valueText(attributes, name) : text,
        )
      : valueText(attributes, part.field)
  return (attributes) =>
    matchesFilter(attributes)
      ? parts
          .map((part) => textOf(attributes, part))
          .join('')
          .trim()
          .replace(/.{61,}/gu, wrapLines)
      : ''
}

/**
 * Splits a name that would run across the map into lines of one paragraph. Leaves out what can't be read at a glance.
 */
function wrapLines(name: string): string {
  const lines = name.match(/\S.{0,39}(?=\s|$)|\S{1,40}/gu) ?? []
  return lines.slice(0, 6).join('\u2028') + (lines.length > 6 ? ' …' : '')
}

/** The fields that labels use. The list can also contain words that aren't fields. */
export function labelFields(labels: LabelClass[] | null | undefined): string[] {
  return (labels ?? []).flatMap((label) => [
    ...partsOf(label).flatMap((part) =>
      typeof part === 'string' ? [...part.matchAll(bracketPattern)].map(([, name]) => name!) : part.field,
    ),
    ...((label.where ?? '').match(/"[^"]+"|[\p{L}_][\p{L}\p{N}_.]*/gu) ?? []).map((name) =>
      name.replaceAll('"', ''),
    ),
  ])
}

/** Text in brackets is only a field, such as "Width (m)", if the layer has one with this name. */
const bracketPattern = /[[{]([^[\]{}]+)[\]}]/g
const fieldSource =
  /\$feature\.([\p{L}\p{N}_]+)|\$feature\[["']([^"']+)["']\]|\[([\p{L}\p{N}_.]+)\]|\{([\p{L}\p{N}_.]+)\}/u
    .source
const fieldPattern = new RegExp(fieldSource, 'gu')
const tokenPattern = new RegExp(`${fieldSource}|"([^"]*)"|'([^']*)'|\\b(?:\\w+\\.NewLine|NEWLINE)\\b`, 'gu')
/** What can join fields and quoted text in an expression. */
const operatorPattern = /\bCONCAT\b|\breturn\b|[\s+&;]/g

function partsOf({ labelExpressionInfo: info, labelExpression }: LabelClass): Part[] {
  for (const expression of [info?.value, info?.expression, labelExpression]) {
    if (!expression) continue
    if (!/"|\$feature|\bCONCAT\b|\.NewLine\b/.test(expression)) return splitAt(expression, fieldPattern)
    if (!expression.replace(tokenPattern, '').replace(operatorPattern, ''))
      return splitAt(expression, tokenPattern).filter((_, index) => index % 2)
    // Expressions aren't run. If one uses a single field, show that field's value instead of the result.
    const [name, ...others] = new Set([...expression.matchAll(fieldPattern)].map(fieldIn))
    if (name && !others.length) return [{ field: name }]
  }
  return []
}

/** The text between the matches of a pattern, alternating with what each match stands for. */
function splitAt(expression: string, pattern: RegExp): Part[] {
  const parts: Part[] = []
  let end = 0
  for (const match of expression.matchAll(pattern)) {
    const name = fieldIn(match)
    const text = match[5] ?? match[6] ?? '\n'
    parts.push(expression.slice(end, match.index), name ? { field: name } : text)
    end = match.index + match[0].length
  }
  return [...parts, expression.slice(end)]
}

function fieldIn(match: RegExpExecArray): string | undefined {
  return match.slice(1, 5).find(Boolean)
}
