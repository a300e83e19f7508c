import type Values from '../layers/Values'
import compileWhere from '../layers/where/compileWhere'
import ServiceFault from '../ServiceFault'
import { dataFields } from './fields'
import relationOf, { distanceFor, type Relation, relations } from './relations'
import type Sheet from './Sheet'

/** A condition for the records of a layer: on their values, or on their relationship with another layer. */
export interface Expression {
  /** How to combine it with the previous conditions. */
  operator: 'and' | 'or'
  where?: string
  other?: Sheet
  relation: Relation
  isNegated: boolean
  metres?: number
}

export const expressionsInput = {
  label: 'Conditions',
  dataType: 'GPMultiValue:GPString',
  description:
    'Each condition is {"where": clause} or {"selectingLayer": index in the list of layers, "spatialRel": relationship, "distance", "units"}, plus an "operator": "and" or "or". The relationships are intersects, contains, within, touches, crosses, overlaps, identicalTo and withinDistance. Put "not" in front to negate one: notIntersects.',
} as const

export function readExpressions(texts: string[], others: Sheet[]): Expression[] {
  if (!texts.length) throw new ServiceFault(400, 'Add at least one condition.')
  return texts.map((text) => {
    const given = parse(text)
    const operator = String(given.operator || 'and').toLowerCase()
    if (operator !== 'and' && operator !== 'or')
      throw new ServiceFault(400, `A condition can’t begin with "${operator}".`)
    if (typeof given.where === 'string')
      return { operator, where: given.where, relation: 'intersects', isNegated: false }
    const other = others[Number(given.selectingLayer)]
    if (!other) throw new ServiceFault(400, 'A condition refers to a layer that isn’t in the list.', [text])
    const wanted = String(given.spatialRel)
    const plain = wanted.replace(/^not([A-Z])/, (_, first: string) => first.toLowerCase()) as Relation
    if (!relations.includes(plain))
      throw new ServiceFault(400, `There is no spatial relationship "${wanted}".`)
    const distance = given.distance === undefined ? undefined : Number(given.distance)
    const metres = distanceFor(plain, distance, given.units === undefined ? undefined : String(given.units))
    return { operator, other, relation: plain, isNegated: plain !== wanted, metres }
  })
}

/** The SQL for one condition on the records of `part`, which must be the only table in the statement. */
export function conditionFor(
  input: Sheet,
  { where, other, relation, isNegated, metres }: Expression,
  values: Values,
) {
  if (where !== undefined) return compileWhere(where, dataFields(input), values)
  const lies = relationOf(relation, 'part.shape', 'other.shape', metres)
  return `${isNegated ? 'NOT ' : ''}EXISTS (SELECT FROM ${other!.table} AS other WHERE ${lies})`
}

function parse(text: string): Record<string, unknown> {
  try {
    const read = JSON.parse(text)
    if (read && typeof read === 'object') return read
  } catch {
    // The fault below says what is wrong.
  }
  throw new ServiceFault(400, 'A condition isn’t valid.', [text])
}
