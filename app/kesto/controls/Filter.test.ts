import freshPage from 'kesto/testPage'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import type { FilteredLayer } from '../filter/FilterFields'
import type { FieldKind, FilterObject, FilterPart, FilterValue } from '../filter/FilterObject'
import { getOperandKind, operatorsByKind } from '../filter/operators'
import Filter from './Filter'
import FilterParameters from './FilterParameters'

const services = inject('services')
const requestsUrl = `${services}/demo/server/rest/services/CitizenRequests/FeatureServer/0`
const serverUrl = 'https://example.com/rest/services/Town/MapServer/0'
const hostedUrl = 'https://example.com/a/b/rest/services/Town/FeatureServer/0'

const codedValues = [
  { code: 'a', name: 'Apple' },
  { code: 'b', name: 'Birch' },
]
const fields = [
  { name: 'NAME', type: 'corvaneFieldTypeString' },
  { name: 'OWNER', type: 'corvaneFieldTypeString', alias: 'Owned by' },
  { name: 'TREE', type: 'corvaneFieldTypeString', domain: { type: 'codedValue', codedValues } },
  { name: 'POP', type: 'corvaneFieldTypeInteger' },
  { name: '2024', type: 'corvaneFieldTypeDouble' },
  { name: 'BUILT', type: 'corvaneFieldTypeDate' },
  { name: 'SOLD', type: 'corvaneFieldTypeDate' },
  { name: 'SHAPE', type: 'corvaneFieldTypeGeometry' },
]
const layer: FilteredLayer = { currentVersion: 10.51, fields }

let layout: HTMLElement
beforeEach(() => (layout = freshPage({ height: 2000 })))

const make = (options = {}) => new Filter({ enableAskForValues: true, ...options }).placeAt(layout)

function makePart(
  name: string,
  operator: string,
  valueObj: FilterValue,
  overrides: Partial<FilterPart> = {},
): FilterPart {
  const { type } = fields.find((field) => field.name === name) ?? { type: 'corvaneFieldTypeString' }
  const shortType = /^[a-z]+/.exec(operator)![0] as FieldKind
  return {
    fieldObj: { name, label: name, shortType, type },
    operator,
    valueObj: { isValid: true, type: 'value', ...valueObj },
    interactiveObj: '',
    caseSensitive: false,
    ...overrides,
  }
}

/** Opens stored expressions in the editor. */
async function openStored(
  parts: FilterObject['parts'],
  { url = serverUrl, layerInfo = layer, ...options } = {},
) {
  const filter = make(options)
  void filter.buildByFilterObj(url, { logicalOperator: 'OR', parts, expr: '' }, layerInfo)
  await vi.waitFor(() => expect(filter.allExpsBox.childElementCount).toBe(parts.length))
  return filter
}

const names = { string: ['NAME', 'OWNER'], number: ['POP', '2024'], date: ['BUILT', 'SOLD'] } as const
const samples = {
  string: ["O'Brien", 'x'],
  number: [10, 50.5],
  date: ['Tue Mar 05 2024', 'Sun Mar 10 2024'],
} as const

/** Every operator with every value source that it supports. */
const allParts = Object.entries(operatorsByKind).flatMap(([key, operators]) => {
  const kind = key as FieldKind
  const [name, other] = names[kind]
  const [value, value2] = samples[kind]
  return operators.flatMap((operator) => {
    const operandKind = getOperandKind(operator)
    if (operandKind === 'blank') return makePart(name, operator, { value: null })
    if (operandKind === 'range') return makePart(name, operator, { value1: value, value2 })
    const literal = makePart(name, operator, { value }, { caseSensitive: operandKind === 'pattern' })
    if (operandKind === 'pattern') return literal
    const field = makePart(name, operator, { type: 'field', value: other, label: other })
    const unique = makePart(name, operator, { type: 'unique', value })
    return kind === 'date' ? [literal, field] : [literal, field, unique]
  })
})

test('stored expressions with every operator come back unchanged', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const stored = [...allParts, makePart('TREE', 'stringOperatorIs', { value: 'b' })]
  const filter = await openStored(stored)
  const { parts, logicalOperator, expr } = filter.toJson()!
  expect(parts).toEqual(stored)
  expect([logicalOperator, expr!.split(' OR ').length]).toEqual(['OR', stored.length])
  filter.destroy()
})

test.each<[string, FilterPart, string | null, object?]>([
  ['a field that no longer exists', makePart('GONE', 'stringOperatorIs', { value: 'x' }), null],
  ['a code that no longer exists', makePart('TREE', 'stringOperatorIs', { value: 'z' }), null],
  ['an operator that the field does not support', makePart('POP', 'stringOperatorIs', { value: 'x' }), null],
  [
    'a reversed range',
    makePart('POP', 'numberOperatorIsBetween', { value1: 50, value2: 10 }),
    'POP BETWEEN 10 AND 50',
  ],
  ['an incomplete range', makePart('POP', 'numberOperatorIsBetween', { value2: 10 }), null],
  [
    'a date selected from a list',
    makePart('BUILT', 'dateOperatorIsBefore', { type: 'unique', value: 'Sun Jan 05 2020' }),
    "BUILT < timestamp '2020-01-05 05:00:00'",
  ],
  [
    'a value listed by an old service',
    makePart('NAME', 'stringOperatorIs', { type: 'unique', value: 'x' }),
    "NAME = 'x'",
    { layerInfo: { fields } },
  ],
  [
    'a case-sensitive comparison on a hosted service',
    makePart('NAME', 'stringOperatorContains', { value: 'x' }, { caseSensitive: true }),
    "UPPER(NAME) LIKE UPPER('%x%')",
    { url: hostedUrl },
  ],
])('%s either gives a valid filter or is marked as an error', async (_, stored, expr, options) => {
  const filter = await openStored([stored], options)
  const hasError = !!filter.domNode.querySelector('[aria-invalid="true"], select:invalid')
  expect([filter.toJson()?.expr ?? null, hasError]).toEqual([expr, expr === null])
})

test("the error message for a value doesn't cover the options below it", async () => {
  const filter = make()
  await filter.buildByExpr(serverUrl, 'POP = 5', layer)
  const box = filter.domNode.querySelector<HTMLInputElement>('.value input')!
  await userEvent.fill(box, 'many')
  await userEvent.keyboard('{Enter}')
  const message = page.getByText('Enter a number.')
  await expect.element(message).toBeVisible()
  const choices = filter.domNode.querySelector('.sources')!.getBoundingClientRect()
  expect(message.element().getBoundingClientRect().bottom).toBeLessThan(choices.top)
})

test('a value is kept if the new operator takes the same kind of value', async () => {
  const filter = make()
  void filter.buildByExpr(serverUrl, 'POP = 5', layer)
  const operator = page.getByRole('combobox', { name: 'Comparison' })
  const expectClauses = async (...clauses: [operator: string, clause: string | null][]) => {
    for (const [name, clause] of clauses) {
      await operator.selectOptions(name)
      expect([name, filter.toJson()?.expr ?? null]).toEqual([name, clause])
    }
  }
  await expectClauses(['is at least', 'POP >= 5'], ['is between', null], ['is not', 'POP <> 5'])
  await page.getByLabelText('another field').click()
  await expectClauses(['is less than', 'POP < "2024"'])

  await rows().getByRole('combobox', { name: 'Field', exact: true }).click()
  await userEvent.keyboard('TREE{Enter}')
  await expectClauses(['is', "TREE = 'a'"], ['is not', null], ['starts with', null])
  await rows().getByRole('textbox', { name: 'TREE starts with' }).fill('b')
  await rows().getByRole('checkbox', { name: 'Match case' }).click()
  await expectClauses(['ends with', "TREE LIKE '%b'"])
})

const withPrompt = { interactiveObj: { prompt: 'Whose?', hint: 'A name' } }

test('a stored default value is kept while the list of values loads, and if it fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const stored = [
    makePart('STATUS', 'stringOperatorIs', { type: 'unique', value: 'new' }, withPrompt),
    makePart('REPORTED_BY', 'stringOperatorIs', { type: 'unique', value: '' }, withPrompt),
  ]
  const layerInfo = {
    currentVersion: 10.51,
    fields: stored.map(({ fieldObj }) => ({ ...fieldObj, type: fieldObj.type! })),
  }
  for (const failure of ['never', 'status:503']) {
    const url = requestsUrl.replace('/demo', `/switch/${failure}/demo`)
    const filter = await openStored(stored, { url, layerInfo })
    if (failure !== 'never')
      await expect.element(page.getByRole('button', { name: 'Try again' }).first()).toBeVisible()
    expect(filter.toJson()!.parts).toEqual(stored)
    filter.destroy()
  }
})

test("opens a where clause, reports one that it can't show, and rejects a second build during the first", async () => {
  const filter = make()
  const firstBuild = filter.buildByExpr(serverUrl, ' 1 = 1', layer)
  await expect(filter.buildByExpr(serverUrl, "NAME = 'x'", layer)).rejects.toBe('Filter is already building.')
  filter.reset()
  expect([filter.isBuilding(), filter.url]).toEqual([true, serverUrl])
  await firstBuild
  expect([filter.isBuilding(), filter.toJson()]).toEqual([
    false,
    { logicalOperator: 'AND', parts: [], expr: '1=1' },
  ])

  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  await expect(filter.buildByExpr(serverUrl, "NOTHING = 'x'", layer)).rejects.toBeUndefined()
  await expect.element(page.getByText("This expression can't be shown in the editor.")).toBeVisible()
  expect(filter.toJson()).toBeNull()
  await page.getByRole('button', { name: 'Start a new filter' }).click()
  expect(filter.toJson()!.expr).toBe('1=1')
  await page.getByRole('button', { name: 'Add expression' }).click()
  await expect(filter.buildByExpr(serverUrl, '', { fields: fields.slice(-1) })).rejects.toBeUndefined()
  await expect.element(page.getByText('This layer has no fields to filter by.')).toBeVisible()
  error.mockRestore()

  await filter.buildByExpr(serverUrl, "NAME = 'x' OR (POP > 5 AND POP < 9)", layer)
  expect(filter.toJson()!.expr).toBe("(NAME = 'x') OR ((POP > 5) AND (POP < 9))")
})

test("if the layer's description can't be loaded, the user can try again, and the stored filter is kept", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const filter = make()
  const stored: FilterObject = {
    logicalOperator: 'AND',
    parts: [makePart('STATUS', 'stringOperatorIs', { value: 'new' })],
    expr: "STATUS = 'new'",
  }
  const fetchSpy = vi.spyOn(window, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await expect(filter.buildByFilterObj(requestsUrl, stored)).rejects.toBeUndefined()
  fetchSpy.mockRestore()
  expect(filter.toJson()).toEqual(stored)
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByRole('combobox', { name: 'Status is' })).toHaveValue('New')
  expect(filter.toJson()).toEqual(stored)
})

const rows = () => page.elementLocator(layout).getByRole('group', { name: 'Expression', exact: true })

async function setComparison(row: Locator, field: string, operator: string): Promise<Locator> {
  await row.getByRole('combobox', { name: 'Field', exact: true }).click()
  await userEvent.keyboard(`${field}{Enter}`)
  await row.getByRole('combobox', { name: 'Comparison' }).selectOptions(operator)
  return row
}

test('a filter with two sets and a value to ask for can be built, stored, reopened, and used', async () => {
  const filter = make()
  await filter.buildByExpr(requestsUrl)
  const addSet = page.getByRole('button', { name: 'Add set' })
  await addSet.click()
  await addSet.click()
  expect(page.getByRole('button', { name: 'Remove this expression' }).elements()).toEqual([])
  const status = await setComparison(rows().nth(0), 'status', 'is')
  await status.getByRole('combobox', { name: 'Status is' }).click()
  await page.getByRole('option', { name: 'Assigned' }).click()
  const reportedBy = await setComparison(rows().nth(1), 'reported by', 'is not')
  await reportedBy.getByLabelText('a value from the list').click()
  const priority = await setComparison(rows().nth(2), 'prio', 'is between')
  await priority.getByRole('checkbox', { name: 'Ask for this value' }).click()
  const reportedOn = await setComparison(rows().nth(3), 'reported on', 'is after')

  expect(filter.toJson()).toBeNull()
  await expect.element(reportedBy.getByText('Select an option from the list.')).toBeVisible()
  await expect.element(reportedOn.getByText('Select a date.')).toBeVisible()
  const person = reportedBy.getByRole('combobox', { name: 'Reported by is not' })
  await vi.waitFor(async () => {
    await person.click()
    expect(page.getByRole('option').elements().length).toBeGreaterThan(1)
    await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}')
    expect((person.element() as HTMLInputElement).value).not.toBe('')
  })
  await userEvent.fill(reportedOn.getByLabelText('Reported on is after'), '2024-03-05')
  const saved = filter.toJson()!
  expect(saved.parts.map(({ parts }) => parts!.length)).toEqual([2, 2])
  expect(filter.isAskForValues(saved)).toBe(true)

  const stored: FilterObject = JSON.parse(JSON.stringify(saved))
  await filter.buildByFilterObj(requestsUrl, stored)
  expect(filter.toJson()).toEqual(stored)

  const form = new FilterParameters().placeAt(layout)
  form.build(requestsUrl, { fields: filter.fieldsStore }, stored)
  expect(form.getFilterExpr()).toBeNull()
  const inputs = page.getByRole('group', { name: 'Priority (1 to 5) is between' }).getByRole('textbox')
  await inputs.first().fill('5')
  await inputs.last().fill('2')
  await userEvent.tab()
  const where = form.getFilterExpr()!
  expect(where).toContain('PRIORITY BETWEEN 2 AND 5')
  expect(stored).toEqual(saved)
  const query = new URLSearchParams({ where, returnCountOnly: 'true', f: 'json' })
  const { count } = await (await fetch(`${requestsUrl}/query?${query}`)).json()
  expect(count).toBeGreaterThan(0)
})

test.each<[string, FilterPart, string, string | null]>([
  [
    'a coded value by name, whatever the operator',
    makePart('TREE', 'stringOperatorContains', { value: 'b' }),
    'Birch',
    "UPPER(TREE) LIKE UPPER('%b%')",
  ],
  [
    'a coded value, and suggests the first one if there is no default',
    makePart('TREE', 'stringOperatorIs', { value: '' }),
    'Apple',
    "TREE = 'a'",
  ],
  [
    'a replacement for a code that no longer exists',
    makePart('TREE', 'stringOperatorIs', { value: 'z' }),
    'z',
    null,
  ],
  [
    'a text, and ignores trailing spaces',
    makePart('NAME', 'stringOperatorIs', { value: 'Oak ' }),
    'Oak ',
    "NAME = 'Oak'",
  ],
  [
    'a date',
    makePart('BUILT', 'dateOperatorIsBefore', { value: 'Tue Mar 05 2024' }),
    '2024-03-05',
    "BUILT < timestamp '2024-03-05 05:00:00'",
  ],
  ['a number', makePart('POP', 'numberOperatorIs', { value: null, isValid: false }), '', null],
])('the form asks for %s', async (_, question, expectedText, expr) => {
  const form = new FilterParameters().placeAt(layout)
  form.build(serverUrl, layer, { logicalOperator: 'AND', parts: [{ ...question, ...withPrompt }] })
  expect(form.domNode.querySelector('input')!.value).toBe(expectedText)
  expect(form.getFilterExpr()).toBe(expr)
})

test("a question about a missing field explains why it can't be answered", () => {
  const form = new FilterParameters().placeAt(layout)
  expect(form.getFilterExpr()).toBeNull()
  form.build(serverUrl, layer, {
    logicalOperator: 'AND',
    parts: [makePart('GONE', 'stringOperatorIs', {}, withPrompt)],
  })
  expect(form.getFilterExpr()).toBeNull()
  expect(form.domNode.textContent).toContain('no longer has the field “GONE”')
  form.build(serverUrl, layer, { logicalOperator: 'AND', parts: [] })
  expect([form.domNode.textContent, form.getFilterExpr()]).toEqual(['', '1=1'])
})
