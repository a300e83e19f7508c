import nameInClause from 'corvane/layers/nameInClause'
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
  let { valueObj } = part
  if (hasPlaceholders) valueObj = withPlaceholders(valueObj, placeholder)
  else if (valueObj.type === 'field') valueObj = { ...valueObj, value: nameInClause(String(valueObj.value)) }
  const name = nameInClause(part.fieldObj.name)
  const options: ClauseOptions = { name, part: { ...part, valueObj }, isHosted, hasPlaceholders }
  const { shortType } = part.fieldObj
  const build = { string: buildTextClause, number: buildNumberClause, date: buildDateClause }[shortType]
  const [, operator] = /^(?:string|number|date)Operator(.+)$/.exec(part.operator) ?? []
  if (!operator || !part.operator.startsWith(shortType)) return ''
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

function buildTextClause(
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

function buildNumberClause(operator: string, { name, part }: ClauseOptions): string | undefined {
  const { value, value1, value2 } = part.valueObj
  const sign = { Is: '=', IsNot: '<>', IsAtLeast: '>=', IsLessThan: '<', IsAtMost: '<=', IsGreaterThan: '>' }[
    operator
  ]
  if (sign) return `${name} ${sign} ${value}`
  const keyword = { IsBetween: 'BETWEEN', IsNotBetween: 'NOT BETWEEN' }[operator]
  return keyword && `${name} ${keyword} ${value1} AND ${value2}`
}

/** A day ends at its last second, because the next midnight belongs to the next day. */
function buildDateClause(
  operator: string,
  { name, part, isHosted, hasPlaceholders }: ClauseOptions,
): string | undefined {
  const { type, value, value1, value2 } = part.valueObj
  if (type === 'field') {
    const sign = { IsOn: '=', IsNotOn: '<>', IsBefore: '<', IsAfter: '>' }[operator]
    return sign && `${name} ${sign} ${value}`
  }
  const keyword = isHosted ? '' : 'timestamp '
  const formatStart = (day: FilterValue['value']) =>
    `'${hasPlaceholders ? day : formatDate(new Date(day as string))}'`
  const formatEnd = (day: FilterValue['value']) =>
    `'${hasPlaceholders ? day : formatDate(endOfDay(new Date(day as string)))}'`
  const formatDayEnd = () =>
    hasPlaceholders ? `'{${Number(/\d+/.exec(String(value))?.[0]) + 1}}'` : formatEnd(value)
  const buildDayClause = (not: string) =>
    `${name} ${not}BETWEEN ${keyword}${formatStart(value)} AND ${keyword}${formatDayEnd()}`
  const buildRangeClause = (not: string) => {
    const rangeKeyword = hasPlaceholders ? '' : keyword
    return `${name} ${not}BETWEEN ${rangeKeyword}${formatStart(value1)} AND ${rangeKeyword}${formatEnd(value2)}`
  }
  const clauses: Record<string, () => string> = {
    IsOn: () => buildDayClause(''),
    IsNotOn: () => buildDayClause('NOT '),
    IsBefore: () => `${name} < ${keyword}${formatStart(value)}`,
    IsAfter: () => `${name} > ${keyword}${formatEnd(value)}`,
    IsBetween: () => buildRangeClause(''),
    IsNotBetween: () => buildRangeClause('NOT '),
  }
  return clauses[operator]?.()
}
