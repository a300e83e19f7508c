/**
 * The comparisons for each kind of field, in the order in which they are offered. These names must never change,
 * because configurations store them, and the operators' labels depend on them.
 */
export const operatorsByKind = {
  string: [
    'stringOperatorIs',
    'stringOperatorIsNot',
    'stringOperatorStartsWith',
    'stringOperatorEndsWith',
    'stringOperatorContains',
    'stringOperatorDoesNotContain',
    'stringOperatorIsBlank',
    'stringOperatorIsNotBlank',
  ],
  number: [
    'numberOperatorIs',
    'numberOperatorIsNot',
    'numberOperatorIsAtLeast',
    'numberOperatorIsLessThan',
    'numberOperatorIsAtMost',
    'numberOperatorIsGreaterThan',
    'numberOperatorIsBetween',
    'numberOperatorIsNotBetween',
    'numberOperatorIsBlank',
    'numberOperatorIsNotBlank',
  ],
  date: [
    'dateOperatorIsOn',
    'dateOperatorIsNotOn',
    'dateOperatorIsBefore',
    'dateOperatorIsAfter',
    'dateOperatorIsBetween',
    'dateOperatorIsNotBetween',
    'dateOperatorIsBlank',
    'dateOperatorIsNotBlank',
  ],
} as const

export type Operator = (typeof operatorsByKind)[keyof typeof operatorsByKind][number]

export const operators = Object.fromEntries(
  Object.values(operatorsByKind)
    .flat()
    .map((name) => [name, name]),
) as Record<Operator, string>

/** What an operator compares a field with: nothing, one value, a part of one, or the two ends of a range. */
export type OperandKind = 'blank' | 'value' | 'pattern' | 'range'

export function getOperandKind(operator: string): OperandKind {
  if (/Operator(IsBlank|IsNotBlank)$/.test(operator)) return 'blank'
  if (/Operator(IsBetween|IsNotBetween)$/.test(operator)) return 'range'
  return /Operator(StartsWith|EndsWith|Contains|DoesNotContain)$/.test(operator) ? 'pattern' : 'value'
}
