import FeatureLayer from 'corvane/layers/FeatureLayer'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import GenerateRendererTask from 'corvane/tasks/GenerateRendererTask'
import freshPage from 'kesto/testPage'
import topic from 'toolkit/topic'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { FilterPart, FilterValue } from '../filter/FilterObject'
import SingleFilter, { type SingleFilterOptions } from './SingleFilter'

const states = `${inject('services')}/server/rest/services/UnitedStates/MapServer`
const trees = [
  { KIND: 'Oak', SIZE: 3 },
  { KIND: 'Elm', SIZE: 5 },
  { KIND: 'Fir', SIZE: 9 },
]
const codedValues = [{ code: 5, name: 'Five & more' }]
const collection = {
  layerDefinition: {
    name: 'Trees',
    geometryType: 'corvaneGeometryPoint' as const,
    definitionExpression: 'SIZE < 9',
    fields: [
      { name: 'KIND', type: 'corvaneFieldTypeString', alias: 'Kind of tree' },
      {
        name: 'SIZE',
        type: 'corvaneFieldTypeInteger',
        domain: { type: 'codedValue' as const, name: '', codedValues },
      },
      { name: 'PLANTED', type: 'corvaneFieldTypeDate' },
    ],
  },
  featureSet: { features: trees.map((attributes) => ({ attributes, geometry: { x: 0, y: 0 } })) },
}

let layout: HTMLElement
beforeEach(() => (layout = freshPage()))

const make = (options: SingleFilterOptions) => new SingleFilter(options).placeAt(layout)

function makePart(name: string, operator: string, valueObj: FilterValue): FilterPart {
  const shortType = /^(string|number|date)/.exec(operator)![0] as 'string'
  return { fieldObj: { name, shortType }, operator, valueObj }
}

/** The listed values for the selected field. */
async function listValues(): Promise<string[]> {
  await page.getByRole('radio', { name: 'a value from the list' }).click()
  // The operators are options, too, but not in a list box.
  const list = page.getByRole('listbox')
  const options = () =>
    list
      .getByRole('option')
      .elements()
      .map((option) => option.textContent!)
  // The list can't be opened while the values are loading.
  const open = () => page.getByRole('combobox').last().click()
  await expect.poll(async () => options().length || (await open())).toBeGreaterThan(0)
  return options()
}

test('lists only values that the layer shows, for feature collections, sublayers, and dynamic layers', async () => {
  const onChange = vi.fn()
  const handle = topic.subscribe('filter-expression-change', onChange)
  make({ mapLayer: new FeatureLayer(collection) })
  expect(onChange).toHaveBeenCalled()
  handle.remove()
  expect(await listValues()).toEqual(['Elm', 'Oak'])

  const fields = [{ name: 'STATE_NAME', type: 'corvaneFieldTypeString' }]
  const mapLayer = await whenLoaded(new OrluneDynamicMapServiceLayer(states))
  mapLayer.setLayerDefinitions({ 1: "STATE_NAME LIKE 'New%'" })
  const source = { toJson: () => ({ type: 'mapLayer', mapLayerId: 1 }) }
  for (const layerInfo of [{ id: 1 }, { id: 1, source }]) {
    layout.replaceChildren()
    make({ mapLayer, layerInfo, fields })
    expect(await listValues()).toEqual(['New Hampshire', 'New Jersey', 'New Mexico', 'New York'])
  }
})

test('sorts the listed values, and requests them only once', async () => {
  const execute = vi.spyOn(GenerateRendererTask.prototype, 'execute')
  const values = ['10', '9', '2.5', '<Null>']
  const infos = values.map((value) => ({ value }))
  execute.mockImplementation((() => Promise.resolve({ infos })) as never)
  const filter = make({ mapLayer: new FeatureLayer(collection) })
  filter.fieldsSelect.setValue('SIZE')
  filter._onFieldsSelectChange()
  expect(await listValues()).toEqual(['2.5', '9', '10'])
  // Another operator creates a new list.
  filter.operatorsSelect.value = 'numberOperatorIsNot'
  filter._resetByFieldAndOperation()
  expect(await listValues()).toEqual(['2.5', '9', '10'])
  expect(execute).toHaveBeenCalledOnce()
  execute.mockRestore()
})

test('builds a where clause for the service and a readable sentence', () => {
  const filter = make({ mapLayer: new FeatureLayer(collection) })
  // The tests' browser uses New York time, in which a day in May begins at 4:00 UTC.
  const [may1, may5] = ['Sat May 01 2021', 'Wed May 05 2021']
  const day = (date: number) => `timestamp '2021-05-0${date} 04:00:00'`
  const endOf = (date: number) => `timestamp '2021-05-0${date + 1} 03:59:59'`
  for (const [expression, clause, sentence] of [
    [
      makePart('KIND', 'stringOperatorIs', { value: "O'Brien" }),
      "KIND = 'O''Brien'",
      "Kind of tree is 'O'Brien'",
    ],
    [makePart('KIND', 'stringOperatorIsBlank', { isValid: true }), 'KIND IS NULL', 'Kind of tree is blank'],
    [
      makePart('KIND', 'stringOperatorContains', { value: 'a' }),
      "KIND LIKE '%a%'",
      "Kind of tree contains 'a'",
    ],
    [makePart('SIZE', 'numberOperatorIs', { value: 5 }), 'SIZE = 5', "SIZE is 'Five &amp; more'"],
    [
      makePart('SIZE', 'numberOperatorIsBetween', { value1: 1, value2: 2500.5 }),
      'SIZE BETWEEN 1 AND 2500.5',
      'SIZE is between 1 and 2500.5',
    ],
    [
      makePart('KIND', 'stringOperatorIs', { type: 'field', value: 'KIND' }),
      'KIND = KIND',
      'Kind of tree is Kind of tree',
    ],
    [
      makePart('PLANTED', 'dateOperatorIsOn', { value: may1 }),
      `PLANTED BETWEEN ${day(1)} AND ${endOf(1)}`,
      'PLANTED is on 5/1/2021',
    ],
    [
      makePart('PLANTED', 'dateOperatorIsAfter', { value: may1 }),
      `PLANTED > ${endOf(1)}`,
      'PLANTED is after 5/1/2021',
    ],
    [
      makePart('PLANTED', 'dateOperatorIsBefore', { value: may1 }),
      `PLANTED < ${day(1)}`,
      'PLANTED is before 5/1/2021',
    ],
    [
      makePart('PLANTED', 'dateOperatorIsBetween', { value1: may1, value2: may5 }),
      `PLANTED BETWEEN ${day(1)} AND ${endOf(5)}`,
      'PLANTED is between 5/1/2021 and 5/5/2021',
    ],
    [makePart('SIZE', 'numberOperatorIs', { isValid: false }), null, '&lt;expression is missing value&gt;'],
  ] as const) {
    expect(filter.builtSingleFilterString(expression)).toEqual({ whereClause: clause })
    expect(filter.buildFriendlyTextExpr(expression)).toBe(sentence)
  }
  const withPrompt = makePart('SIZE', 'numberOperatorIsBetween', { value1: 1, value2: 2 })
  withPrompt.interactiveObj = { prompt: 'How large?', hint: '' }
  expect(filter.builtSingleFilterString(withPrompt, 0).whereClause).toBeNull()
  withPrompt.interactiveObj.hint = 'In metres'
  expect(filter.builtSingleFilterString(withPrompt, 0).whereClause).toBe('SIZE BETWEEN {0} AND {1}')
  // Without a placeholder, the default value of a prompt is used like any other value.
  const planted = makePart('PLANTED', 'dateOperatorIsOn', { value: may1 })
  planted.interactiveObj = withPrompt.interactiveObj
  expect(filter.builtSingleFilterString(planted).whereClause).toBe(
    `PLANTED BETWEEN ${day(1)} AND ${endOf(1)}`,
  )
  expect(filter.getValue().isValid).toBe(false)
  expect(filter.builtSingleFilterString(filter.toJson()).whereClause).toBeNull()
})
