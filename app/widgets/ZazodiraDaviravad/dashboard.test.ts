import type SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import DashboardResult from 'corvane/tasks/vettra/DashboardResult'
import { afterEach, describe, expect, it, vi } from 'vitest'
import countPhases from './countPhases'
import getChartPage from './getChartPage'
import ReviewerMapHelper from './ReviewerMapHelper'

const createResult = (fieldName: string, values: Record<string, number> | [string | number, number][]) => {
  const entries = Array.isArray(values) ? values : Object.entries(values)
  return Object.assign(new DashboardResult(), {
    fieldName,
    fieldValues: entries.map(([value]) => value),
    counts: entries.map(([, count]) => count),
  })
}

describe('a page of the charts', () => {
  const result = createResult('x', [
    ['b', 2],
    ['Other', 9],
    [10, 2],
    [3, 2],
    ['a', 2],
    ['rare', 1],
  ])
  const page = (size: number, level = 0) =>
    getChartPage(result, size, level).map(({ value, count, isOther }) => (isOther ? `+${count}` : value))

  it('shows all values in their order, or the most frequent ones and the others combined', () => {
    expect(page(6)).toEqual(['b', 'Other', 10, 3, 'a', 'rare'])
    expect(page(5)).toEqual(['Other', 3, 10, 'b', 'a', '+1'])
    expect([0, 1, 2].map((level) => page(2, level))).toEqual([
      ['Other', 3, '+7'],
      [10, 'b', '+3'],
      ['a', 'rare'],
    ])
  })
})

it('the count of a phase is the total of its statuses, and statuses without a phase are ignored', () => {
  const { fieldName, fieldValues, counts } = countPhases(
    createResult('lifecyclestatus', [
      [4, 1],
      [1, 2],
      [5, 40],
      [6, 3],
      [9, 4],
      ['<Null>', 50],
    ]),
  )
  expect([fieldName, fieldValues, counts]).toEqual(['lifecyclephase', [6, 2], [5, 5]])
})

describe('colors on the map', () => {
  const mockFields = (...names: string[]) =>
    vi
      .spyOn(window, 'fetch')
      .mockImplementation(async () => Response.json({ fields: names.map((name) => ({ name })) }))
  afterEach(() => vi.restoreAllMocks())

  it('stay the same for each value, and use the layers’ own field names', async () => {
    const fetchSpy = mockFields('OBJECTID', 'Rev.Main.SEVERITY', 'Rev.Main.ORIGINTABLE')
    const helper = new ReviewerMapHelper('http://a.example/MapServer?token=1')
    const first = await helper.getLayerDrawingOptions(
      createResult('FEATUREOBJECTCLASS', { Roads: 1, '<Null>': 2 }),
    )
    expect([...first.colorMap]).toEqual([
      ['Roads', '#E8940C'],
      ['<Null>', '#98C000'],
    ])
    const [points] = first.renderers
    expect(points!.attributeField).toBe('Rev.Main.ORIGINTABLE')
    const colorOf = (value: string | null) =>
      (points!.getSymbol({ attributes: { 'Rev.Main.ORIGINTABLE': value } }) as SimpleMarkerSymbol)
        .color!.toHex()
        .toUpperCase()
    expect([colorOf('Roads'), colorOf(null), colorOf('new')]).toEqual(['#E8940C', '#98C000', '#98C000'])
    // Existing values keep their colors, even if others come first now.
    const { colorMap } = await helper.getLayerDrawingOptions(
      createResult('FEATUREOBJECTCLASS', { Signs: 1, Roads: 1 }),
    )
    expect([colorMap.get('Signs'), colorMap.get('Roads')]).toEqual(['#0CBDE8', '#E8940C'])
    const severity = await helper.getLayerDrawingOptions(createResult('severity', { 1: 1, 7: 1 }))
    expect([severity.colorMap.get('1'), severity.colorMap.get('7')]).toEqual(['#D80202', '#00C5FF'])
    expect(fetchSpy).toHaveBeenCalledOnce()
    expect(String(fetchSpy.mock.lastCall![0])).toContain('/MapServer/0?')
  })

  it('can’t be loaded from a service without a severity field, but another attempt can succeed', async () => {
    mockFields('OBJECTID')
    const helper = new ReviewerMapHelper('http://a.example/MapServer')
    const getOptions = () => helper.getLayerDrawingOptions(createResult('severity', { 1: 1 }))
    await expect(getOptions()).rejects.toThrow('Unexpected response received from server')
    // A request without a response doesn't block another attempt, either.
    vi.spyOn(window, 'fetch').mockImplementation(() => new Promise(() => {}))
    void getOptions()
    mockFields('severity')
    expect((await getOptions()).renderers).toHaveLength(3)
  })
})
