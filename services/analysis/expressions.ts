import type Values from '../layers/Values'
import compileWhere from '../layers/where/compileWhere'
import ServiceFault from '../ServiceFault'
import type AnalysisTable from './AnalysisTable'
import { dataFields } from './fields'
import createRelationCondition, { distanceFor, type Relation, relations } from './relations'

/** A condition for the records of a layer: on their values, or on their relationship with another layer. */
export interface Expression {
  /** How to combine it with the previous conditions. */
  operator: 'and' | 'or'
  where?: string
  other?: AnalysisTable
  relation: Relation
  isNegated: boolean
  meters?: number
}

export const expressionsInput = {
  label: 'Conditions',
  dataType: 'GPMultiValue:GPString',
  description:
    'Each condition is {"where": clause} or {"selectingLayer": index in the list of layers, "spatialRel": relationship, "distance", "units"}, plus an "operator": "and" or "or". The relationships are intersects, contains, within, touches, crosses, overlaps, identicalTo and withinDistance. Put "not" in front to negate one: notIntersects.',
} as const

export function readExpressions(texts: string[], others: AnalysisTable[]): Expression[] {
  if (!texts.length) throw new ServiceFault(400, 'Add at least one condition.')
  return texts.map((text) => {
    const parsed = parse(text)
    const operator = String(parsed.operator || 'and').toLowerCase()
    if (operator !== 'and' && operator !== 'or')
      throw new ServiceFault(400, `A condition can’t begin with "${operator}".`)
    if (typeof parsed.where === 'string')
      return { operator, where: parsed.where, relation: 'intersects', isNegated: false }
    const other = others[Number(parsed.selectingLayer)]
    if (!other) throw new ServiceFault(400, 'A condition refers to a layer that isn’t in the list.', [text])
    const requested = String(parsed.spatialRel)
    const baseRelation = requested.replace(/^not([A-Z])/, (_, first: string) =>
      first.toLowerCase(),
    ) as Relation
    if (!relations.includes(baseRelation))
      throw new ServiceFault(400, `There is no spatial relationship "${requested}".`)
    const distance = parsed.distance === undefined ? undefined : Number(parsed.distance)
    const meters = distanceFor(
      baseRelation,
      distance,
      parsed.units === undefined ? undefined : String(parsed.units),
    )
    return { operator, other, relation: baseRelation, isNegated: baseRelation !== requested, meters }
  })
}

/** The SQL for one condition on the records of `part`, which must be the only table in the statement. */
export function conditionFor(
  input: AnalysisTable,
  { where, other, relation, isNegated, meters }: Expression,
  values: Values,
) {
  if (where !== undefined) return compileWhere(where, dataFields(input), values)
  const condition = createRelationCondition(relation, meters)
  return `${isNegated ? 'NOT ' : ''}EXISTS (SELECT FROM ${other!.table} AS other WHERE ${condition})`
}

function parse(text: string): Record<string, unknown> {
  try {
    const value = JSON.parse(text)
    if (value && typeof value === 'object') return value
  } catch {
    // The fault below says what is wrong.
  }
  throw new ServiceFault(400, 'A condition isn’t valid.', [text])
}
