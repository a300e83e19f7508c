import { matchApostrophes } from 'corvane/layers/textLiteral'
import { containsNonLatinCharacter } from '../utils/texts'
import { endOfDay, formatDate } from './days'
import type { FilterPart, FilterValue } from './FilterObject'

/** What is needed to write the clause of a comparison. */
interface ClauseOptions {
  name: string
  part: FilterPart
  isHosted: boolean
  hasPlaceholders: boolean
}

/** Returns the clause of a comparison, or an empty string if its field doesn't support the operator. */
export function buildClause(part: FilterPart, isHosted: boolean, placeholder?: number): string {
  const hasPlaceholders = !!part.interactiveObj && placeholder !== undefined
  const prepared = hasPlaceholders
    ? { ...part, valueObj: withPlaceholders(part.valueObj, placeholder) }
    : part
  const options: ClauseOptions = { name: part.fieldObj.name, part: prepared, isHosted, hasPlaceholders }
  const build = { string: textClause, number: numberClause, date: dateClause }[part.fieldObj.shortType]
  const [, operator] = /^(?:string|number|date)Operator(.+)$/.exec(part.operator) ?? []
  if (!operator || !part.operator.startsWith(part.fieldObj.shortType)) return ''
  if (operator === 'IsBlank') return `${options.name} IS NULL`
  if (operator === 'IsNotBlank') return `${options.name} IS NOT NULL`
  const clause = build(operator, options) ?? ''
  // Users may type a different apostrophe than the data has. Values from a list have the right one.
  if (!part.interactiveObj || part.valueObj.type === 'unique') return clause
  return matchApostrophes(clause, String, /Not/.test(operator) ? 'AND' : 'OR')
}

/** Replaces the values with placeholders such as "{3}" and "{4}" for the user's answers. */
function withPlaceholders(value: FilterValue, placeholder: number): FilterValue {
  const result: FilterValue = { ...value, value: `{${placeholder}}` }
  if ('value1' in value) result.value1 = `{${placeholder}}`
  if ('value2' in value) result.value2 = `{${placeholder + 1}}`
  return result
}

function textClause(
  operator: string,
  { name, part, isHosted, hasPlaceholders }: ClauseOptions,
): string | undefined {
  const { type, value } = part.valueObj
  const text = String(value ?? '')
  const needsUnicodePrefix =
    isHosted && (hasPlaceholders || (type !== 'field' && text !== '' && containsNonLatinCharacter(text)))
  const quote = (pattern: string) => `${needsUnicodePrefix ? 'N' : ''}'${pattern.replaceAll("'", "''")}'`
  const literal = type === 'field' ? text : quote(text)
  const like = (pattern: string, not = '') =>
    part.caseSensitive
      ? `${name} ${not}LIKE ${quote(pattern)}`
      : `UPPER(${name}) ${not}LIKE UPPER(${quote(pattern)})`
  const clauses: Record<string, () => string> = {
    Is: () => `${name} = ${literal}`,
    IsNot: () => `${name} <> ${literal}`,
    StartsWith: () => like(`${text}%`),
    EndsWith: () => like(`%${text}`),
    Contains: () => like(`%${text}%`),
    DoesNotContain: () => like(`%${text}%`, 'NOT '),
  }
  return clauses[operator]?.()
}

function numberClause(operator: string, { name, part }: ClauseOptions): string | undefined {
  const { value, value1, value2 } = part.valueObj
  const sign = { Is: '=', IsNot: '<>', IsAtLeast: '>=', IsLessThan: '<', IsAtMost: '<=', IsGreaterThan: '>' }[
    operator
  ]
  if (sign) return `${name} ${sign} ${value}`
  const range = { IsBetween: 'BETWEEN', IsNotBetween: 'NOT BETWEEN' }[operator]
  return range && `${name} ${range} ${value1} AND ${value2}`
}

/** A day ends at its last second, because the next midnight belongs to the next day. */
function dateClause(
  operator: string,
  { name, part, isHosted, hasPlaceholders }: ClauseOptions,
): string | undefined {
  const { type, value, value1, value2 } = part.valueObj
  if (type === 'field') {
    const sign = { IsOn: '=', IsNotOn: '<>', IsBefore: '<', IsAfter: '>' }[operator]
    return sign && `${name} ${sign} ${value}`
  }
  const keyword = isHosted ? '' : 'timestamp '
  const start = (day: FilterValue['value']) =>
    `'${hasPlaceholders ? day : formatDate(new Date(day as string))}'`
  const end = (day: FilterValue['value']) =>
    `'${hasPlaceholders ? day : formatDate(endOfDay(new Date(day as string)))}'`
  const dayEnd = () => (hasPlaceholders ? `'{${Number(/\d+/.exec(String(value))?.[0]) + 1}}'` : end(value))
  const buildDayClause = (not: string) =>
    `${name} ${not}BETWEEN ${keyword}${start(value)} AND ${keyword}${dayEnd()}`
  const buildRangeClause = (not: string) => {
    const rangeKeyword = hasPlaceholders ? '' : keyword
    return `${name} ${not}BETWEEN ${rangeKeyword}${start(value1)} AND ${rangeKeyword}${end(value2)}`
  }
  const clauses: Record<string, () => string> = {
    IsOn: () => buildDayClause(''),
    IsNotOn: () => buildDayClause('NOT '),
    IsBefore: () => `${name} < ${keyword}${start(value)}`,
    IsAfter: () => `${name} > ${keyword}${end(value)}`,
    IsBetween: () => buildRangeClause(''),
    IsNotBetween: () => buildRangeClause('NOT '),
  }
  return clauses[operator]?.()
}
