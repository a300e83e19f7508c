import { readNumber } from 'toolkit/numbers'
import type Column from '../../../layers/Field'
import kindOf from '../../../layers/fieldKinds'
import nameInClause from '../../../layers/nameInClause'
import textLiteral, { likeClause } from '../../../layers/textLiteral'
import analysis from '../../../nls/analysis'

const { string, number, date, code, any } = analysis.analysisTools.form.comparisons

const operators: Record<string, string> = {
  is: '=',
  isNot: '<>',
  atLeast: '>=',
  atMost: '<=',
  moreThan: '>',
  lessThan: '<',
  since: '>=',
  before: '<',
}

/** The ways to compare a field's values, with their labels. */
export function getComparisons({ type, domain }: Column): Record<string, string> {
  const kind = kindOf(type)
  const comparisons = domain?.codedValues
    ? code
    : kind === 'number'
      ? number
      : kind === 'date'
        ? date
        : string
  return { ...comparisons, ...any }
}

export function needsValue(comparison: string): boolean {
  return !(comparison in any)
}

/** An SQL condition that compares a field with a value. Undefined if what the user typed can't be compared. */
export default function toSqlCondition(
  column: Column,
  comparison: string,
  input: string,
): string | undefined {
  const name = nameInClause(column.name)
  if (!needsValue(comparison)) return `${name} IS ${comparison === 'isEmpty' ? '' : 'NOT '}NULL`
  const kind = kindOf(column.type)
  if (kind === 'number') {
    const value = column.domain?.codedValues ? Number(input) : readNumber(input)
    return Number.isNaN(value) ? undefined : `${name} ${operators[comparison]} ${value}`
  }
  if (!input) return
  // Conditions use UTC, but days begin at midnight in the user's time zone.
  const formatMidnight = () => new Date(`${input}T00:00`).toISOString().slice(0, 19).replace('T', ' ')
  if (kind === 'date') return `${name} ${operators[comparison]} timestamp '${formatMidnight()}'`
  if (operators[comparison]) return `${name} ${operators[comparison]} ${textLiteral(input, null)}`
  return likeClause(name, input, null, comparison === 'contains')
}
