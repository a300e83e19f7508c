import { expect, test } from 'vitest'
import type { FieldKind, FilterObject, FilterPart, FilterValue } from './filter/FilterObject'
import { operatorsByKind } from './filter/operators'
import FilterUtils from './filterUtils'
import messages from './nls/main.json'

const fields = [
  { name: 'NAME', type: 'corvaneFieldTypeString' },
  { name: 'OWNER', type: 'corvaneFieldTypeString' },
  { name: 'POP', type: 'corvaneFieldTypeInteger' },
  { name: 'MAXPOP', type: 'corvaneFieldTypeDouble' },
  { name: `Nombre d'arbres "2" (or = 0)`, type: 'corvaneFieldTypeInteger' },
  { name: 'BUILT', type: 'corvaneFieldTypeDate' },
  { name: 'SOLD', type: 'corvaneFieldTypeDate' },
  { name: 'SHAPE', type: 'corvaneFieldTypeGeometry' },
]

function createUtils(isHosted = false): FilterUtils {
  const utils = new FilterUtils()
  utils.isHosted = isHosted
  expect(utils.setFieldsStoreByFieldInfos(fields)).toBe(7)
  return utils
}

const names: Record<FieldKind, [string, string]> = {
  string: ['NAME', 'OWNER'],
  number: ['POP', 'MAXPOP'],
  date: ['BUILT', 'SOLD'],
}

function makePart(operator: string, valueObj: FilterValue, overrides: Partial<FilterPart> = {}): FilterPart {
  const shortType = /^[a-z]+(?=Operator)/.exec(operator)![0] as FieldKind
  const name = names[shortType][0]
  return {
    fieldObj: { name, label: name, shortType },
    operator,
    valueObj,
    interactiveObj: '',
    caseSensitive: false,
    ...overrides,
  }
}

const clauseOf = (comparison: FilterPart, isHosted = false) =>
  createUtils(isHosted).getExprByFilterObj({ logicalOperator: 'AND', parts: [comparison] })

/** Texts that are hard to parse in a clause. */
const texts = [
  "O'Brien",
  'a AND b',
  "x' OR (1 = 1",
  '#0#',
  'Straße',
  'Москва',
  "''",
  '5%off',
  'N',
  ' = ',
  '{',
  'is null',
]
/** These include days on which the clocks change in Europe and North America. */
const days = [
  'Tue May 03 2016',
  'Sun Mar 27 2016',
  'Sun Oct 30 2016',
  'Sun Mar 13 2016',
  'Thu Dec 31 1959',
  'Sat Feb 29 2020',
]

function valuesFor(kind: FieldKind, operator: string): FilterValue[] {
  if (/Blank$/.test(operator)) return [{ value: null }]
  const isRange = /Between$/.test(operator)
  if (kind === 'number') {
    return isRange
      ? [{ value1: -5, value2: 10.25 }]
      : [
          { value: 0 },
          { value: -1.5e-7 },
          { type: 'field', value: `Nombre d'arbres "2" (or = 0)` },
          { type: 'unique', value: 3 },
        ]
  }
  if (kind === 'date') {
    if (isRange) return days.map((value1) => ({ value1, value2: 'Mon Nov 02 2020' }))
    return [...days.map((value) => ({ value })), { type: 'field', value: 'SOLD' }]
  }
  const plain = texts.map((value) => ({ value }))
  return /Is(Not)?$/.test(operator) ? [...plain, { type: 'field', value: 'OWNER' }] : plain
}

test('every comparison can be read back from its clause, for every kind of service', () => {
  for (const isHosted of [false, true]) {
    const utils = createUtils(isHosted)
    for (const [kind, operators] of Object.entries(operatorsByKind)) {
      for (const operator of operators) {
        for (const valueObj of valuesFor(kind as FieldKind, operator)) {
          for (const caseSensitive of [false, true]) {
            const filter: FilterObject = {
              logicalOperator: 'AND',
              parts: [makePart(operator, { ...valueObj }, { caseSensitive })],
            }
            const clause = utils.getExprByFilterObj(filter)
            const parsed = utils.getFilterObjByExpr(clause!)
            expect(parsed, clause!).toBeTruthy()
            const [comparison] = parsed!.parts as [FilterPart]
            expect(
              [comparison.operator, comparison.valueObj.value, comparison.valueObj.value2],
              clause!,
            ).toEqual([operator, valueObj.value, valueObj.value2])
            expect(utils.getExprByFilterObj(parsed!), clause!).toBe(clause)
          }
        }
      }
    }
  }
})

test.each([
  [makePart('stringOperatorIs', { value: "O'Brien" }), "NAME = 'O''Brien'", "NAME = 'O''Brien'"],
  [
    makePart('numberOperatorIs', { value: 5 }, { fieldObj: { name: '2024', shortType: 'number' } }),
    '"2024" = 5',
    '"2024" = 5',
  ],
  [makePart('numberOperatorIs', { type: 'field', value: 'OR' }), 'POP = "OR"', 'POP = "OR"'],
  [
    makePart('stringOperatorContains', { value: 'Київ' }),
    "UPPER(NAME) LIKE UPPER('%Київ%')",
    "UPPER(NAME) LIKE UPPER(N'%Київ%')",
  ],
  [
    makePart(
      'stringOperatorContains',
      { value: 'O’Brien' },
      { interactiveObj: { prompt: 'Who?', hint: '' } },
    ),
    "(UPPER(NAME) LIKE UPPER('%O’Brien%') OR UPPER(NAME) LIKE UPPER('%O''Brien%'))",
    "(UPPER(NAME) LIKE UPPER(N'%O’Brien%') OR UPPER(NAME) LIKE UPPER(N'%O''Brien%'))",
  ],
  [
    makePart('stringOperatorIsNot', { value: 'O’Brien' }, { interactiveObj: { prompt: 'Who?', hint: '' } }),
    "(NAME <> 'O’Brien' AND NAME <> 'O''Brien')",
    "(NAME <> N'O’Brien' AND NAME <> N'O''Brien')",
  ],
  [
    makePart('stringOperatorStartsWith', { value: 'ab' }, { caseSensitive: true }),
    "NAME LIKE 'ab%'",
    "UPPER(NAME) LIKE UPPER('ab%')",
  ],
  [
    makePart('numberOperatorIsBetween', { value1: 5, value2: 10 }),
    'POP BETWEEN 5 AND 10',
    'POP BETWEEN 5 AND 10',
  ],
  [makePart('numberOperatorIs', { type: 'unique' }), '', ''],
  [makePart('numberOperatorIs', { value: 1, isValid: false }), null, null],
  [makePart('dateOperatorIsOn', { value: 'some day' }), '', ''],
  [makePart('dateOperatorIsBefore', { type: 'field', value: 'SOLD' }), 'BUILT < SOLD', 'BUILT < SOLD'],
])(
  'a comparison becomes a clause that its service understands: %#',
  (comparison, expected, expectedHosted) => {
    expect(clauseOf({ ...comparison })).toBe(expected)
    expect(clauseOf({ ...comparison }, true)).toBe(expectedHosted)
  },
)

test('a day, or the last day of a range, ends at 23:59:59', () => {
  const utils = createUtils()
  const formatDay = (day: string) => utils.formatDate(new Date(day))
  const endOf = (day: string) => formatDay(`${day} 23:59:59`)
  expect(clauseOf(makePart('dateOperatorIsOn', { value: 'Tue May 03 2016' }))).toBe(
    `BUILT BETWEEN timestamp '${formatDay('May 3 2016')}' AND timestamp '${endOf('May 3 2016')}'`,
  )
  expect(
    clauseOf(
      makePart('dateOperatorIsBetween', { value1: 'Sun May 01 2016', value2: 'Tue May 03 2016' }),
      true,
    ),
  ).toBe(`BUILT BETWEEN '${formatDay('May 1 2016')}' AND '${endOf('May 3 2016')}'`)
  expect(clauseOf(makePart('dateOperatorIsAfter', { value: 'Tue May 03 2016' }))).toBe(
    `BUILT > timestamp '${endOf('May 3 2016')}'`,
  )
})

test.each([
  ['Berlin', '2016-05-02 22:00:00', '2016-05-03 22:00:00'],
  ['New York (ending at 23:59:59)', '2016-05-03 04:00:00', '2016-05-04 03:59:59'],
  ['Delhi', '2016-05-02 18:30:00', '2016-05-03 18:30:00'],
  ['Auckland in summer', '2016-05-02 11:00:00', '2016-05-03 11:00:00'],
  ['Honolulu', '2016-05-03 10:00:00', '2016-05-04 10:00:00'],
])('a day that was written in %s is read as the same day here', (_, from, to) => {
  const parseDay = (clause: string) => {
    const { operator, valueObj } = createUtils().getFilterObjByExpr(`BUILT ${clause}`)!.parts[0] as FilterPart
    return [operator, valueObj.value ?? valueObj.value1, valueObj.value2]
  }
  const day = 'Tue May 03 2016'
  expect(parseDay(`BETWEEN timestamp '${from}' AND timestamp '${to}'`)).toEqual([
    'dateOperatorIsOn',
    day,
    undefined,
  ])
  expect(parseDay(`< timestamp '${from}'`)).toEqual(['dateOperatorIsBefore', day, undefined])
  expect(parseDay(`> timestamp '${to}'`)).toEqual(['dateOperatorIsAfter', day, undefined])
  const range = `BETWEEN '2016-04-30 ${from.slice(11)}' AND '${to}'`
  expect(parseDay(range)[2]).toBe(day)
})

test('each comparison has a label', () => {
  const labels = messages.filterBuilder as Record<string, unknown>
  expect(Object.keys(createUtils().OPERATORS).filter((operator) => !labels[operator])).toEqual([])
})

test('parts and sets are put in parentheses, and questions become numbered placeholders', () => {
  const utils = createUtils()
  const set = {
    logicalOperator: 'OR' as const,
    parts: [makePart('numberOperatorIs', { value: 2 }), makePart('stringOperatorIs', { value: 'A' })],
  }
  const filter: FilterObject = {
    logicalOperator: 'AND',
    parts: [makePart('numberOperatorIsGreaterThan', { value: 1000 }), set],
  }
  expect(utils.getExprByFilterObj(filter)).toBe("(POP > 1000) AND ((POP = 2) OR (NAME = 'A'))")
  expect(utils.getFilterObjByExpr(filter.expr!)).toMatchObject({
    logicalOperator: 'AND',
    parts: [{}, { logicalOperator: 'OR', parts: [{}, {}] }],
  })
  expect(utils.getExprByFilterObj({ logicalOperator: 'AND', parts: [] })).toBe('1=1')

  const interactive = makePart(
    'dateOperatorIsOn',
    { value: 'Tue May 03 2016' },
    { interactiveObj: { prompt: 'When?', hint: '' } },
  )
  expect(utils.isAskForValues({ logicalOperator: 'AND', parts: [interactive] })).toBe(true)
  expect(utils.builtFilterString(interactive, 3)).toBe("BUILT BETWEEN timestamp '{3}' AND timestamp '{4}'")
})

test('AND binds before OR, as in the database', () => {
  const parsed = createUtils().getFilterObjByExpr("POP = 1 AND MAXPOP = 2 OR NAME = 'x'")!
  expect(parsed).toMatchObject({
    logicalOperator: 'OR',
    parts: [{ logicalOperator: 'AND', parts: [{}, {}] }, { operator: 'stringOperatorIs' }],
  })
  const other = createUtils().getFilterObjByExpr("POP BETWEEN 1 AND 5 AND (NAME = 'x' OR NAME IS NULL)")!
  expect(other).toMatchObject({
    logicalOperator: 'AND',
    parts: [{ operator: 'numberOperatorIsBetween' }, { logicalOperator: 'OR' }],
  })
})

test.each([
  'NOPE = 1',
  'NAME ~ 1',
  "NAME LIKE 'ab'",
  "NAME NOT LIKE 'ab%'",
  "NAME <= 'x'",
  'BUILT >= SOLD',
  "NAME BETWEEN 'a' AND 'b'",
  'POP BETWEEN 1',
  "BUILT < timestamp '2016-05-03 11:22:33'",
  'POP = 1 OR (POP = 2 AND (POP = 3 OR POP = 4))',
])("%s can't be shown as comparisons", (clause) => {
  expect(createUtils().getFilterObjByExpr(clause)).toBeNull()
})

test('a clause without spaces is read like one with them', () => {
  const parsed = createUtils().getFilterObjByExpr("POP>5 AND NAME='x' AND NAME LIKE'a%' AND MAXPOP<>POP")!
  expect(parsed.parts).toMatchObject([
    { operator: 'numberOperatorIsGreaterThan', valueObj: { value: 5 } },
    { operator: 'stringOperatorIs', valueObj: { value: 'x' } },
    { operator: 'stringOperatorStartsWith', valueObj: { value: 'a' } },
    { operator: 'numberOperatorIsNot', valueObj: { value: 'POP', type: 'field' } },
  ])
})
