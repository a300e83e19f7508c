import ClassBreaksRenderer from 'corvane/renderers/ClassBreaksRenderer'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import freshPage from 'kesto/testPage'
import { beforeEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import RendererChooser, { type RendererChooserOptions } from './RendererChooser'
import { sampleColors } from './rendererChooser/colors'

const fields = ['NAME', 'POP']

let layout: HTMLElement
beforeEach(() => (layout = freshPage({ height: 1400 })))

const show = (options: RendererChooserOptions) => new RendererChooser({ fields, ...options }).placeAt(layout)
const styleSelect = page.getByLabelText('Drawing style')
const rows = page.getByRole('row')
const texts = () => rows.elements().map((row) => row.querySelector('.label-div')!.textContent)

async function fill(label: string, value: string) {
  await page.getByLabelText(label, { exact: true }).fill(value)
  await userEvent.keyboard('{Tab}')
}

const circle = (size: number) => new SimpleMarkerSymbol('circle', size).toJson()
const symbol = new SimpleFillSymbol('cross', null, [255, 0, 0, 0.4]).toJson()

it.each<RendererJSON>([
  { type: 'simple', label: 'All', description: 'of them', symbol },
  {
    type: 'uniqueValue',
    field1: 'NAME',
    field2: 'KIND',
    fieldDelimiter: ';',
    defaultSymbol: null,
    defaultLabel: 'Others',
    uniqueValueInfos: [{ value: 'A;1', label: 'First', description: 'a', symbol }],
  },
  {
    type: 'classBreaks',
    field: 'DENSITY',
    minValue: 0,
    normalizationType: 'corvaneNormalizeByField',
    normalizationField: 'AREA',
    defaultSymbol: circle(9),
    classBreakInfos: [6, 10].map((size, i) => ({
      classMinValue: i * 5,
      classMaxValue: i * 5 + 5,
      label: `${size}`,
      symbol: circle(size),
    })),
  },
])('returns the same renderer that it was given: $type', (json) => {
  const renderer = fromJson(json)!
  expect(show({ renderer }).getRenderer().toJson()).toEqual(renderer.toJson())
})

it('divides a range into classes, with colors from a ramp', async () => {
  const chooser = show({ type: 'fill' })
  await styleSelect.selectOptions('Graduated colors')
  await page.getByLabelText('Field').selectOptions('POP')
  await fill('Lowest value', '10')
  await fill('Highest value', '0')
  await fill('Classes', '3')
  expect(texts()).toEqual(['0 — 3.3333', '3.3333 — 6.6667', '6.6667 — 10'])
  expect(chooser.minDomain.value).toBe('0')
  const { infos, attributeField, defaultSymbol } = chooser.getRenderer() as ClassBreaksRenderer
  expect(attributeField).toBe('POP')
  expect(defaultSymbol).not.toBeNull()
  expect(infos.map(({ symbol }) => symbol!.color!.toHex())).toEqual(['#deebf7', '#6baed6', '#08306b'])

  await rows.nth(2).click()
  await fill('From', '9')
  await fill('To', '4')
  expect(texts()[2]).toBe('4 — 9')
  await page.getByRole('button', { name: 'Red', exact: true }).click()
  expect((chooser.getRenderer() as ClassBreaksRenderer).infos[2]).toMatchObject({
    minValue: 4,
    maxValue: 9,
    symbol: { color: { r: 211 } },
  })
  await rows.nth(2).getByRole('button', { name: 'Delete' }).click()
  expect(chooser._selectedClassBreakTr).toBeNull()
  chooser.selectedFrom.value = '1'
  chooser.selectedFrom.inputNode.dispatchEvent(new Event('change'))
  expect(texts()).toEqual(['0 — 3.3333', '3.3333 — 6.6667'])
  await fill('Lowest value', '10')
  await fill('Highest value', '10')
  expect(texts()).toEqual([])
})

it('draws classes of points in graduated sizes, and keeps the classes when the drawing style changes', async () => {
  const renderer = new ClassBreaksRenderer(null, 'POP')
  for (const [i, size] of [6, 10, 14].entries())
    renderer.addBreak(i * 5, i * 5 + 5, new SimpleMarkerSymbol('circle', size))
  const chooser = show({ renderer })
  expect(chooser.kind).toBe('size')
  expect([chooser.minSymbolSize.value, chooser.maxSymbolSize.value]).toEqual(['6', '14'])
  expect(texts()[1]).toBe('5 —— 10')
  await styleSelect.selectOptions('Graduated colors')
  expect(texts()).toHaveLength(3)
  await styleSelect.selectOptions('Graduated sizes')
  // A change by the user right after that must not be lost.
  await fill('Largest size', '30')
  const { infos } = chooser.getRenderer() as ClassBreaksRenderer
  expect(infos.map(({ symbol }) => (symbol as SimpleMarkerSymbol).size)).toEqual([6, 18, 30])
  chooser.showByType('line')
  expect([...chooser.rendererSelect.options].map(({ value }) => value)).toEqual(['simple', 'unique', 'color'])
})

it('lists values, each with its own symbol', async () => {
  const chooser = show({ type: 'marker' })
  await styleSelect.selectOptions('A symbol for each value')
  for (const value of [' A ', '<b>B</b>', 'C']) {
    await page.getByRole('button', { name: 'Add a value' }).click()
    await userEvent.keyboard(value)
  }
  expect(texts()).toEqual(['A', '<b>B</b>', 'C'])
  await page.getByRole('textbox', { name: 'Label' }).fill('Third')
  await page.getByRole('combobox', { name: 'Colors', exact: true }).selectOptions('Earth tones')
  expect(chooser.getRenderer().toJson()).toMatchObject({
    type: 'uniqueValue',
    field1: 'NAME',
    uniqueValueInfos: [
      { value: 'A', label: 'A', symbol: { color: [141, 110, 75, 255] } },
      { value: '<b>B</b>' },
      { value: 'C', label: 'Third' },
    ],
  })
  // With only the keyboard.
  ;(rows.nth(0).element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  expect(chooser._selectedUniqueValueTr?.value).toBe('A')
  await userEvent.keyboard('{Tab}{Enter}')
  expect(chooser._selectedUniqueValueTr).toBeNull()
  expect(texts()).toEqual(['<b>B</b>', 'C'])
})

it('takes any number of colors from a ramp', () => {
  const takeHex = (count: number) => sampleColors(['#000000', '#ffffff'], count).map((color) => color.toHex())
  expect([takeHex(1), takeHex(2), takeHex(3)]).toEqual([
    ['#808080'],
    ['#000000', '#ffffff'],
    ['#000000', '#808080', '#ffffff'],
  ])
})
