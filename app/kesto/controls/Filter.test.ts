import freshPage from 'kesto/testPage'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import type { FilteredLayer } from '../filter/FilterFields'
import type { FieldKind, FilterObject, FilterPart, FilterValue } from '../filter/FilterObject'
import { operatorsByKind, shapeOf } from '../filter/operators'
import Filter from './Filter'
import FilterParameters from './FilterParameters'

const services = inject('services')
const requests = `${services}/demo/server/rest/services/CitizenRequests/FeatureServer/0`
const own = 'https://example.com/rest/services/Town/MapServer/0'
const hosted = 'https://example.com/a/b/rest/services/Town/FeatureServer/0'

const codedValues = [
  { code: 'a', name: 'Apple' },
  { code: 'b', name: 'Birch' },
]
const fields = [
  { name: 'NAME', type: 'corvaneFieldTypeString' },
  { name: 'OWNER', type: 'corvaneFieldTypeString', alias: 'Owned by' },
  { name: 'TREE', type: 'corvaneFieldTypeString', domain: { type: 'codedValue', codedValues } },
  { name: 'POP', type: 'corvaneFieldTypeInteger' },
  { name: 'MAXPOP', type: 'corvaneFieldTypeDouble' },
  { name: 'BUILT', type: 'corvaneFieldTypeDate' },
  { name: 'SOLD', type: 'corvaneFieldTypeDate' },
  { name: 'SHAPE', type: 'corvaneFieldTypeGeometry' },
]
const layer: FilteredLayer = { currentVersion: 10.51, fields }

let layout: HTMLElement
beforeEach(() => (layout = freshPage({ height: 2000 })))

const make = (options = {}) => new Filter({ enableAskForValues: true, ...options }).placeAt(layout)

function part(
  name: string,
  operator: string,
  valueObj: FilterValue,
  more: Partial<FilterPart> = {},
): FilterPart {
  const { type } = fields.find((field) => field.name === name) ?? { type: 'corvaneFieldTypeString' }
  const shortType = /^[a-z]+/.exec(operator)![0] as FieldKind
  return {
    fieldObj: { name, label: name, shortType, type },
    operator,
    valueObj: { isValid: true, type: 'value', ...valueObj },
    interactiveObj: '',
    caseSensitive: false,
    ...more,
  }
}

/** Opens stored expressions in the editor. */
async function reopened(parts: FilterObject['parts'], { url = own, layerInfo = layer, ...options } = {}) {
  const filter = make(options)
  void filter.buildByFilterObj(url, { logicalOperator: 'OR', parts, expr: '' }, layerInfo)
  await vi.waitFor(() => expect(filter.allExpsBox.childElementCount).toBe(parts.length))
  return filter
}

const names = { string: ['NAME', 'OWNER'], number: ['POP', 'MAXPOP'], date: ['BUILT', 'SOLD'] } as const
const samples = {
  string: ["O'Brien", 'x'],
  number: [10, 50.5],
  date: ['Tue Mar 05 2024', 'Sun Mar 10 2024'],
} as const

/** Every operator with every value source that it supports. */
const encodings = Object.entries(operatorsByKind).flatMap(([key, operators]) => {
  const kind = key as FieldKind
  const [name, other] = names[kind]
  const [value, value2] = samples[kind]
  return operators.flatMap((operator) => {
    const shape = shapeOf(operator)
    if (shape === 'blank') return part(name, operator, { value: null })
    if (shape === 'range') return part(name, operator, { value1: value, value2 })
    const literal = part(name, operator, { value }, { caseSensitive: shape === 'pattern' })
    if (shape === 'pattern') return literal
    const field = part(name, operator, { type: 'field', value: other, label: other })
    const unique = part(name, operator, { type: 'unique', value })
    return kind === 'date' ? [literal, field] : [literal, field, unique]
  })
})

test('stored expressions with every operator come back unchanged', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const stored = [...encodings, part('TREE', 'stringOperatorIs', { value: 'b' })]
  const filter = await reopened(stored)
  const { parts, logicalOperator, expr } = filter.toJson()!
  expect(parts).toEqual(stored)
  expect([logicalOperator, expr!.split(' OR ').length]).toEqual(['OR', stored.length])
  filter.destroy()
})

test.each<[string, FilterPart, string | null, object?]>([
  ['a field that no longer exists', part('GONE', 'stringOperatorIs', { value: 'x' }), null],
  ['a code that no longer exists', part('TREE', 'stringOperatorIs', { value: 'z' }), null],
  ['an operator that the field does not support', part('POP', 'stringOperatorIs', { value: 'x' }), null],
  [
    'a reversed range',
    part('POP', 'numberOperatorIsBetween', { value1: 50, value2: 10 }),
    'POP BETWEEN 10 AND 50',
  ],
  ['an incomplete range', part('POP', 'numberOperatorIsBetween', { value2: 10 }), null],
  [
    'a date selected from a list',
    part('BUILT', 'dateOperatorIsBefore', { type: 'unique', value: 'Sun Jan 05 2020' }),
    "BUILT < timestamp '2020-01-05 05:00:00'",
  ],
  [
    'a value listed by an old service',
    part('NAME', 'stringOperatorIs', { type: 'unique', value: 'x' }),
    "NAME = 'x'",
    { layerInfo: { fields } },
  ],
  [
    'a case-sensitive comparison on a hosted service',
    part('NAME', 'stringOperatorContains', { value: 'x' }, { caseSensitive: true }),
    "UPPER(NAME) LIKE UPPER('%x%')",
    { url: hosted },
  ],
])('%s either gives a valid filter or is marked as an error', async (_, stored, expr, options) => {
  const filter = await reopened([stored], options)
  const isTold = !!filter.domNode.querySelector('[aria-invalid="true"], select:invalid')
  expect([filter.toJson()?.expr ?? null, isTold]).toEqual([expr, expr === null])
})

test("the error message for a value doesn't cover the options below it", async () => {
  const filter = make()
  await filter.buildByExpr(own, 'POP = 5', layer)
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
  void filter.buildByExpr(own, 'POP = 5', layer)
  const operator = page.getByRole('combobox', { name: 'Comparison' })
  const become = async (...clauses: [operator: string, clause: string | null][]) => {
    for (const [name, clause] of clauses) {
      await operator.selectOptions(name)
      expect([name, filter.toJson()?.expr ?? null]).toEqual([name, clause])
    }
  }
  await become(['is at least', 'POP >= 5'], ['is between', null], ['is not', 'POP <> 5'])
  await page.getByLabelText('another field').click()
  await become(['is less than', 'POP < MAXPOP'])

  await rows().getByRole('combobox', { name: 'Field', exact: true }).click()
  await userEvent.keyboard('TREE{Enter}')
  await become(['is', "TREE = 'a'"], ['is not', null], ['starts with', null])
  await rows().getByRole('textbox', { name: 'TREE starts with' }).fill('b')
  await rows().getByRole('checkbox', { name: 'Match case' }).click()
  await become(['ends with', "TREE LIKE '%b'"])
})

const asked = { interactiveObj: { prompt: 'Whose?', hint: 'A name' } }

test('a stored default value is kept while the list of values loads, and if it fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const stored = [
    part('STATUS', 'stringOperatorIs', { type: 'unique', value: 'new' }, asked),
    part('REPORTED_BY', 'stringOperatorIs', { type: 'unique', value: '' }, asked),
  ]
  const layerInfo = {
    currentVersion: 10.51,
    fields: stored.map(({ fieldObj }) => ({ ...fieldObj, type: fieldObj.type! })),
  }
  for (const what of ['never', 'status:503']) {
    const url = requests.replace('/demo', `/switch/${what}/demo`)
    const filter = await reopened(stored, { url, layerInfo })
    if (what !== 'never')
      await expect.element(page.getByRole('button', { name: 'Try again' }).first()).toBeVisible()
    expect(filter.toJson()!.parts).toEqual(stored)
    filter.destroy()
  }
})

test("opens a where clause, reports one that it can't show, and rejects a second build during the first", async () => {
  const filter = make()
  const built = filter.buildByExpr(own, ' 1 = 1', layer)
  await expect(filter.buildByExpr(own, "NAME = 'x'", layer)).rejects.toBe('Filter is already building.')
  filter.reset()
  expect([filter.isBuilding(), filter.url]).toEqual([true, own])
  await built
  expect([filter.isBuilding(), filter.toJson()]).toEqual([
    false,
    { logicalOperator: 'AND', parts: [], expr: '1=1' },
  ])

  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  await expect(filter.buildByExpr(own, "NOTHING = 'x'", layer)).rejects.toBeUndefined()
  await expect.element(page.getByText("This expression can't be shown in the editor.")).toBeVisible()
  expect(filter.toJson()).toBeNull()
  await page.getByRole('button', { name: 'Start a new filter' }).click()
  expect(filter.toJson()!.expr).toBe('1=1')
  await page.getByRole('button', { name: 'Add expression' }).click()
  await expect(filter.buildByExpr(own, '', { fields: fields.slice(-1) })).rejects.toBeUndefined()
  await expect.element(page.getByText('This layer has no fields to filter by.')).toBeVisible()
  error.mockRestore()

  await filter.buildByExpr(own, "NAME = 'x' OR (POP > 5 AND POP < 9)", layer)
  expect(filter.toJson()!.expr).toBe("(NAME = 'x') OR ((POP > 5) AND (POP < 9))")
})

test("if the layer's description can't be loaded, the user can try again, and the stored filter is kept", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const filter = make()
  const stored: FilterObject = {
    logicalOperator: 'AND',
    parts: [part('STATUS', 'stringOperatorIs', { value: 'new' })],
    expr: "STATUS = 'new'",
  }
  const answer = vi.spyOn(window, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await expect(filter.buildByFilterObj(requests, stored)).rejects.toBeUndefined()
  answer.mockRestore()
  expect(filter.toJson()).toEqual(stored)
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByRole('combobox', { name: 'Status is' })).toHaveValue('New')
  expect(filter.toJson()).toEqual(stored)
})

const rows = () => page.elementLocator(layout).getByRole('group', { name: 'Expression', exact: true })

async function choose(row: Locator, field: string, operator: string): Promise<Locator> {
  await row.getByRole('combobox', { name: 'Field', exact: true }).click()
  await userEvent.keyboard(`${field}{Enter}`)
  await row.getByRole('combobox', { name: 'Comparison' }).selectOptions(operator)
  return row
}

test('a filter with two sets and a value to ask for can be built, stored, reopened, and used', async () => {
  const filter = make()
  await filter.buildByExpr(requests)
  const addSet = page.getByRole('button', { name: 'Add set' })
  await addSet.click()
  await addSet.click()
  expect(page.getByRole('button', { name: 'Remove this expression' }).elements()).toEqual([])
  const status = await choose(rows().nth(0), 'status', 'is')
  await status.getByRole('combobox', { name: 'Status is' }).click()
  await page.getByRole('option', { name: 'Assigned' }).click()
  const by = await choose(rows().nth(1), 'reported by', 'is not')
  await by.getByLabelText('a value from the list').click()
  const priority = await choose(rows().nth(2), 'prio', 'is between')
  await priority.getByRole('checkbox', { name: 'Ask for this value' }).click()
  const reported = await choose(rows().nth(3), 'reported on', 'is after')

  expect(filter.toJson()).toBeNull()
  await expect.element(by.getByText('Select an option from the list.')).toBeVisible()
  await expect.element(reported.getByText('Select a date.')).toBeVisible()
  const person = by.getByRole('combobox', { name: 'Reported by is not' })
  await vi.waitFor(async () => {
    await person.click()
    expect(page.getByRole('option').elements().length).toBeGreaterThan(1)
    await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}')
    expect((person.element() as HTMLInputElement).value).not.toBe('')
  })
  await userEvent.fill(reported.getByLabelText('Reported on is after'), '2024-03-05')
  const saved = filter.toJson()!
  expect(saved.parts.map(({ parts }) => parts!.length)).toEqual([2, 2])
  expect(filter.isAskForValues(saved)).toBe(true)

  const stored: FilterObject = JSON.parse(JSON.stringify(saved))
  await filter.buildByFilterObj(requests, stored)
  expect(filter.toJson()).toEqual(stored)

  const form = new FilterParameters().placeAt(layout)
  form.build(requests, { fields: filter.fieldsStore }, stored)
  expect(form.getFilterExpr()).toBeNull()
  const answers = page.getByRole('group', { name: 'Priority (1 to 5) is between' }).getByRole('textbox')
  await answers.first().fill('5')
  await answers.last().fill('2')
  await userEvent.tab()
  const where = form.getFilterExpr()!
  expect(where).toContain('PRIORITY BETWEEN 2 AND 5')
  expect(stored).toEqual(saved)
  const query = new URLSearchParams({ where, returnCountOnly: 'true', f: 'json' })
  const { count } = await (await fetch(`${requests}/query?${query}`)).json()
  expect(count).toBeGreaterThan(0)
})

test.each<[string, FilterPart, string, string | null]>([
  [
    'a coded value by name, whatever the operator',
    part('TREE', 'stringOperatorContains', { value: 'b' }),
    'Birch',
    "UPPER(TREE) LIKE UPPER('%b%')",
  ],
  [
    'a coded value, and suggests the first one if there is no default',
    part('TREE', 'stringOperatorIs', { value: '' }),
    'Apple',
    "TREE = 'a'",
  ],
  [
    'a replacement for a code that no longer exists',
    part('TREE', 'stringOperatorIs', { value: 'z' }),
    'z',
    null,
  ],
  [
    'a text, and ignores trailing spaces',
    part('NAME', 'stringOperatorIs', { value: 'Oak ' }),
    'Oak ',
    "NAME = 'Oak'",
  ],
  [
    'a date',
    part('BUILT', 'dateOperatorIsBefore', { value: 'Tue Mar 05 2024' }),
    '2024-03-05',
    "BUILT < timestamp '2024-03-05 05:00:00'",
  ],
  ['a number', part('POP', 'numberOperatorIs', { value: null, isValid: false }), '', null],
])('the form asks for %s', async (_, question, shown, expr) => {
  const form = new FilterParameters().placeAt(layout)
  form.build(own, layer, { logicalOperator: 'AND', parts: [{ ...question, ...asked }] })
  expect(form.domNode.querySelector('input')!.value).toBe(shown)
  expect(form.getFilterExpr()).toBe(expr)
})

test("a question about a missing field explains why it can't be answered", () => {
  const form = new FilterParameters().placeAt(layout)
  expect(form.getFilterExpr()).toBeNull()
  form.build(own, layer, { logicalOperator: 'AND', parts: [part('GONE', 'stringOperatorIs', {}, asked)] })
  expect(form.getFilterExpr()).toBeNull()
  expect(form.domNode.textContent).toContain('no longer has the field “GONE”')
  form.build(own, layer, { logicalOperator: 'AND', parts: [] })
  expect([form.domNode.textContent, form.getFilterExpr()]).toEqual(['', '1=1'])
})
