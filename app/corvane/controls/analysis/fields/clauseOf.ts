import { readNumber } from 'toolkit/numbers'
import type Column from '../../../layers/Field'
import kindOf from '../../../layers/fieldKinds'
import textLiteral, { likeClause } from '../../../layers/textLiteral'
import analysis from '../../../nls/analysis'

const { string, number, date, code, any } = analysis.analysisTools.form.comparisons

const signs: Record<string, string> = {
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
export function comparisonsFor({ type, domain }: Column): Record<string, string> {
  const kind = kindOf(type)
  const own = domain?.codedValues ? code : kind === 'number' ? number : kind === 'date' ? date : string
  return { ...own, ...any }
}

export function needsValue(comparison: string): boolean {
  return !(comparison in any)
}

/** An SQL condition that compares a field with a value. Undefined if what the user typed can't be compared. */
export default function clauseOf(column: Column, comparison: string, typed: string): string | undefined {
  const name = /^[a-z_]\w*$/i.test(column.name) ? column.name : `"${column.name.replaceAll('"', '""')}"`
  if (!needsValue(comparison)) return `${name} IS ${comparison === 'isEmpty' ? '' : 'NOT '}NULL`
  const kind = kindOf(column.type)
  if (kind === 'number') {
    const value = column.domain?.codedValues ? Number(typed) : readNumber(typed)
    return Number.isNaN(value) ? undefined : `${name} ${signs[comparison]} ${value}`
  }
  if (!typed) return
  // Conditions use UTC, but days begin at midnight in the user's time zone.
  const midnight = () => new Date(`${typed}T00:00`).toISOString().slice(0, 19).replace('T', ' ')
  if (kind === 'date') return `${name} ${signs[comparison]} timestamp '${midnight()}'`
  if (signs[comparison]) return `${name} ${signs[comparison]} ${textLiteral(typed, null)}`
  return likeClause(name, typed, null, comparison === 'contains')
}
