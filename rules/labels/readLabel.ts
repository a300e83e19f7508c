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
/** Literal text, or the field whose value goes here. If there is a `text`, it replaces a field that doesn't exist. */
type Part = string | { field: string; text?: string }

/** Returns a function that gives a feature's label: empty if the feature doesn't match `where` or has no value. */
export default function readLabel(
  label: LabelClass,
  layer: DescribedFields,
  localeOptions: LocaleOptions,
): (attributes: Attributes) => string {
  const matchesFilter = readWhere(label.where ?? '', layer.fields ?? [])
  const parts = partsOf(label).map((part) =>
    typeof part !== 'string' && part.text && !fieldOf(layer.fields, part.field) ? part.text : part,
  )
  const textOf = (attributes: Attributes, part: Part) =>
    typeof part === 'string'
      ? part
      : fieldText(attributes, keyIn(attributes, part.field) ?? '', layer, localeOptions)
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
    ...partsOf(label).flatMap((part) => (typeof part === 'string' ? [] : part.field)),
    ...[...(label.where ?? '').matchAll(wherePattern)].map(
      ([word, name]) => name?.replaceAll('""', '"') ?? word,
    ),
  ])
}

/** Texts, names in quotation marks, and words. Texts come first, because they can contain quotation marks: '6"'. */
const wherePattern = /'[^']*'|"((?:[^"]|"")+)"|[\p{L}_][\p{L}\p{N}_.]*/gu
const fieldSource =
  /\$feature\.([\p{L}\p{N}_]+)|\$feature\[(?:"([^"]+)"|'([^']+)')\]|\[([\p{L}\p{N}_.]+)\]|\{([\p{L}\p{N}_.]+)\}/u
    .source
const fieldPattern = new RegExp(fieldSource, 'gu')
/** Any other text in brackets can be the name of a field, too, such as "Width (m)". */
const templatePattern = new RegExp(`${fieldSource}|[[{](?<longName>[^[\\]{}]+)[\\]}]`, 'gu')
/** Like `longName`, but for code, where brackets can also contain lists: `['a', 'b']`, `[$feature.KIND, "a"]`. */
const longNameSource = /\[(?!\s*')((?:(?!\$feature)[^[\]{}"])+)\]/u.source
const tokenPattern = new RegExp(
  `${fieldSource}|${longNameSource}|"([^"]*)"|'([^']*)'|\\b(?:\\w+\\.NewLine|NEWLINE)\\b`,
  'gu',
)
/** What can join fields and quoted text in an expression. */
const operatorPattern = /\bCONCAT\b|\breturn\b|[\s+&;]/g

function partsOf({ labelExpressionInfo: info, labelExpression }: LabelClass): Part[] {
  for (const expression of [info?.value, info?.expression, labelExpression]) {
    if (!expression) continue
    if (!/"|\$feature|\bCONCAT\b|\.NewLine\b/.test(expression)) return splitAt(expression, templatePattern)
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
    const text = match[7] ?? match[8] ?? '\n'
    const part = name ? { field: name, text: match.groups?.longName && match[0] } : text
    parts.push(expression.slice(end, match.index), part)
    end = match.index + match[0].length
  }
  return [...parts, expression.slice(end)]
}

function fieldIn(match: RegExpExecArray): string | undefined {
  return match.slice(1, 7).find(Boolean)
}
