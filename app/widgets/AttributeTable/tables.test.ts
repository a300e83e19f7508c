import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import PopupBase from 'corvane/PopupBase'
import { descriptionOf } from 'corvane/tasks/ownWords'
import RelationshipQuery from 'corvane/tasks/RelationshipQuery'
import catchDownloads from 'kesto/export/downloads.fixture'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import FeatureTable, { type FeatureTableOptions } from './_FeatureTable'
import RelationshipTable from './_RelationshipTable'
import nls from './nls/strings.json'
import type RecordsTable from './RecordsTable'
import utils from './utils'
import './css/style.css'

let map: CorvaneMap
let table: RecordsTable | undefined
afterEach(() => {
  vi.restoreAllMocks()
  table?.destroy()
  table = undefined
  map.destroy()
})

const infoOf = async (id: string): Promise<LayerInfo> =>
  (await utils.readLayerInfosFromMap(map)).find((info) => info.id === id)!

function place<T extends RecordsTable>(made: T): T {
  const box = document.createElement('div')
  box.style.cssText = 'position: absolute; inset: auto 0 0; height: 300px'
  document.getElementById(kestoConfig.layoutId)!.append(box)
  table = made.placeAt(box)
  made.startup()
  made.active()
  return made
}

async function open(webMap: string, layerId: string, more: Partial<FeatureTableOptions> = {}) {
  map = await openWebMap(webMap)
  const layerInfo = await infoOf(layerId)
  const configedInfo = utils.getConfigInfoFromLayerInfo(layerInfo)
  const made = place(new FeatureTable({ map, layerInfo, configedInfo, nls, ...more }))
  await made.startQuery()
  return made
}

const all = (selector: string) => [...table!.domNode.querySelectorAll<HTMLElement>(selector)]
const footer = () =>
  all('.footer')[0]!
    .textContent!.replace(/\u00a0+/g, ' ')
    .trim()
const row = (index: number) => all(`.body [aria-rowindex="${index + 2}"]`)[0]!
const cells = (index: number) =>
  [...(row(index)?.querySelectorAll('.cell') ?? [])].map(({ textContent }) => textContent)
const filterBy = (expr: string) => ({ expr, parts: [], logicalOperator: 'AND' as const })

test('zooming to records shows a message only if none of them exist anymore', async () => {
  const made = await open('monuments', 'monuments-0')
  made.selectionRows = [2, 999_999]
  await made.zoomTo()
  expect(document.querySelector('[role=alertdialog]')).toBeNull()
  made.selectionRows = [999_999]
  await made.zoomTo()
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('Data not available!')
})

test.each([
  { layer: 0, isSortable: true },
  { layer: 1, isSortable: false },
  { layer: 2, isSortable: false },
  { layer: 3, isSortable: false },
  { layer: 4, isSortable: true },
])(
  'shows all records of server $layer, and allows sorting if it supports that',
  async ({ layer, isSortable }) => {
    const { grid } = await open('monuments', `monuments-${layer}`)
    expect(footer()).toBe('2,600 features 0 selected')
    expect(!!all('.title.sortable').length).toBe(isSortable)
    // Codes are shown as names, and dates before 1970 in the user's time zone.
    await expect
      .poll(() => cells(1).slice(0, 4))
      .toEqual(['2', 'Old Capitol Mill', 'Mill', '2/15/1949 10:00 AM'])
    // Formatted like the larger numbers in its column, not like a year.
    expect(cells(0)[5]).toBe('2,770')
    row(1).focus()
    await userEvent.keyboard('{End}')
    await expect.poll(() => cells(2599)[0]).toBe('2600')
    await expect.poll(() => grid!.selected).toEqual([2600])
  },
)

test('the filter and the map’s extent limit the records, and those that remain stay selected', async () => {
  const made = await open('monuments', 'monuments-0')
  await expect.poll(() => cells(3)).not.toEqual([])
  await userEvent.click(row(1))
  await userEvent.click(row(2), { modifiers: ['Control'] })
  await expect.poll(() => made.graphicsLayer.graphics).toHaveLength(2)
  made.setFilterObj(filterBy("KIND = 'mill'"))
  await made.startQuery()
  await expect.poll(() => cells(0)[2]).toBe('Mill')
  expect(made.getSelectedRows()).toEqual([2])
  await expect.poll(() => made.graphicsLayer.graphics).toHaveLength(1)
  const mills = made.grid!.rowCount

  await map.centerAndZoom(map.extent.getCenter(), 17)
  made.matchingMap = true
  await made.startQuery()
  await expect.poll(() => made.grid!.rowCount).toBeLessThan(mills)
  expect(made.grid!.rowCount).toBeGreaterThan(0)
  // After the map has moved, the table shows the records of the new extent.
  await map.centerAndZoom(map.extent.getCenter(), 9)
  await expect.poll(() => made.grid!.rowCount).toBe(mills)
  expect(made.isPartial).toBe(true)
  made.setFilterObj(null)
  made.matchingMap = false
  await made.refresh()
  await expect.poll(() => made.grid!.rowCount).toBe(2600)
})

test('all records are shown, even if the service returns fewer at a time than it says', async () => {
  const made = await open('monuments', 'monuments-4')
  // The layer has lost the column GONE since it was configured.
  made.configedInfo.layer.fields = [{ name: 'OBJECTID', show: false }, { name: 'GONE' }]
  made.setFilterObj(filterBy('OBJECTID <= 130'))
  await made.startQuery()
  await expect.poll(() => made.grid!.rowCount).toBe(130)
  row(0).focus()
  await userEvent.keyboard('{End}')
  await expect.poll(() => cells(129)[0]).toBe('130')
  expect(cells(129).length).toBeGreaterThan(1)
})

test('the table can show only the selected records, and then all of them again', async () => {
  const made = await open('monuments', 'monuments-0')
  await expect.poll(() => cells(3)).not.toEqual([])
  for (const index of [1, 3]) await userEvent.click(row(index), { modifiers: ['Control'] })
  made.toggleSelectedRecords()
  await expect.poll(() => made.grid!.rowCount).toBe(2)
  expect([cells(0)[0], cells(1)[0], made.showSelected]).toEqual(['2', '4', true])
  made.clearSelection(true)
  await expect.poll(() => made.grid!.rowCount).toBe(2600)
  expect([footer(), made.showSelected]).toEqual(['2,600 features 0 selected', false])
  expect(made.graphicsLayer.graphics).toEqual([])
})

test('double-clicking a row opens its pop-up on the map, and closing the pop-up deselects the row', async () => {
  const made = await open('world-cities', 'great-cities')
  await expect.poll(() => cells(4)).not.toEqual([])
  const [name] = cells(4)
  await userEvent.dblClick(row(4))
  const popup = map.infoWindow as PopupBase
  expect(popup).toBeInstanceOf(PopupBase)
  await expect.poll(() => popup.isShowing && popup.getSelectedFeature()?.attributes['NAME']).toBe(name)
  expect(made.graphicsLayer.graphics).toHaveLength(1)
  popup.hide()
  expect([made.getSelectedRows(), made.graphicsLayer.graphics]).toEqual([[], []])

  await userEvent.dblClick(row(3))
  await expect.poll(() => popup.isShowing).toBe(true)
  // Clicking another row closes the pop-up, and that row stays selected.
  await userEvent.click(row(5))
  expect(popup.isShowing).toBe(false)
  expect(made.getSelectedRows()).toHaveLength(1)
})

test('on a map without levels, zooming to one record after another stops at 1:1,000', async () => {
  await open('united-states', 'cities_0')
  const popup = map.infoWindow as PopupBase
  for (const index of [0, 1, 2, 3, 4, 5]) {
    await userEvent.dblClick(row(index))
    const shown = () => popup.isShowing && popup.getSelectedFeature()?.attributes['NAME']
    await expect.poll(() => cells(index).includes(String(shown()))).toBe(true)
  }
  expect(map.getScale()).toBeCloseTo(1000)
})

test('an exported file matches the table: all pages with its filter, order, and columns, or only the selected rows', async () => {
  const files = catchDownloads()
  const made = await open('monuments', 'monuments-0')
  made.setFilterObj(filterBy('VISITORS > 5000'))
  await made.startQuery()
  const grid = made.grid!
  grid.columns = grid.columns.map((column) => ({
    ...column,
    hidden: !['NAME', 'KIND', 'VISITORS'].includes(column.field),
  }))
  await userEvent.click(all('.title')[2]!)
  await expect.poll(() => Number(cells(0)[2]?.replace(',', ''))).toBeLessThan(5100)
  await made.exportToCSV('monuments')
  const lines = (await files[0]!.text).trim().split('\r\n')
  expect([files[0]!.name, lines[0]]).toEqual(['monuments.csv', 'Name,Type,Visitors per year'])
  expect(lines.length).toBe(grid.rowCount + 1)
  expect(grid.rowCount).toBeGreaterThan(1000)
  const visitors = lines.slice(1).map((line) => Number(line.split(',')[2]))
  expect(visitors).toEqual(visitors.toSorted((a, b) => a - b))

  await userEvent.click(row(0))
  await made.exportToCSV()
  expect([files[1]!.name, (await files[1]!.text).trim().split('\r\n').length]).toEqual(['Monuments.csv', 2])
  made.clearSelection()
  made.setFilterObj(filterBy('VISITORS < 0'))
  await made.startQuery()
  await made.exportToCSV()
  expect((await files[2]!.text).trim().split('\r\n')).toHaveLength(1)
})

test('features without a service are listed, selected, and limited to the map’s extent', async () => {
  map = await openWebMap('monuments')
  const layer = map.getLayer('monuments-0') as FeatureLayer
  const { features } = await layer.queryFeatures({ where: 'OBJECTID < 40' })
  const collection = {
    layerDefinition: JSON.parse(layer._json),
    featureSet: { features: features.map((feature) => feature.toJson()) },
  }
  const { default: Layer } = await import('corvane/layers/FeatureLayer')
  map.addLayer(new Layer(collection, { id: 'held' }))
  const layerInfo = await infoOf('held')
  const configedInfo = utils.getConfigInfoFromLayerInfo(layerInfo)
  const made = place(new FeatureTable({ map, layerInfo, configedInfo, nls }))
  await made.startQuery()
  await expect.poll(() => made.grid!.rowCount).toBe(39)
  expect([made.isSupportQueryToServer(), made.isSupportQueryOnClient()]).toEqual([false, true])
  await userEvent.click(row(0))
  await expect.poll(() => made.graphicsLayer.graphics).toHaveLength(1)
  await map.centerAndZoom(map.extent.getCenter(), 16)
  made.matchingMap = true
  await made.startQuery()
  await expect.poll(() => made.grid!.rowCount).toBeLessThan(39)
})

test('a filtered table shows how many of all records it contains, and a button to end the filter', async () => {
  const made = await open('monuments', 'monuments-0')
  made.setFilterObj(filterBy("KIND = 'mill'"))
  await made.startQuery()
  expect(footer()).toContain(`${await made.layer!.queryCount({ where: "KIND = 'mill'" })} of 2,600, filtered`)
  await userEvent.click(all('.end-filter')[0]!)
  await expect.poll(footer).toBe('2,600 features 0 selected')
  expect([made.getFilterObj(), made.isPartial]).toEqual([null, false])
})

test('a CSV layer has a table', async () => {
  const made = await open('every-kind', 'counts')
  expect(await made.layerInfo.getSupportTableInfo()).toMatchObject({
    isSupportedLayer: true,
    isSupportQuery: true,
  })
  await expect.poll(() => made.grid!.rowCount).toBe(made.layer!.graphics.length)
  expect(made.grid!.rowCount).toBeGreaterThan(0)
})

test('clicking a row of live data marks its vehicle, even if that has moved on', async () => {
  map = await openWebMap('control-room')
  const buses = map.getLayer('buses') as unknown as StreamLayer
  await expect.poll(() => buses.getLatestObservations().length).toBeGreaterThan(5)
  const layerInfo = await infoOf('buses')
  const configedInfo = utils.getConfigInfoFromLayerInfo(layerInfo)
  const made = place(new FeatureTable({ map, layerInfo, configedInfo, nls }))
  await made.startQuery()
  await expect.poll(() => row(0)).toBeTruthy()
  await new Promise((resolve) => buses.on('message', resolve))
  await new Promise((resolve) => buses.on('message', resolve))
  await userEvent.click(row(0))
  await expect.poll(() => made.graphicsLayer.graphics).toHaveLength(1)
  expect(document.querySelector('.kesto-message')).toBeNull()
})

test('a failed read shows a button to try again, and a canceled one reports no error', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  const made = await open('monuments', 'monuments-0')
  await expect.poll(() => cells(3)).not.toEqual([])
  errors.mockClear()
  const { fetch } = window
  const broken = vi
    .spyOn(window, 'fetch')
    .mockImplementation(async () => new Response('<html>', { status: 500 }))
  await made.refresh()
  const again = () => all('.records > .toolkit-loading button')[0]
  await expect.poll(again).toBeTruthy()
  broken.mockImplementation(fetch)
  await userEvent.click(again()!)
  await expect.poll(again).toBeUndefined()
  await expect.poll(() => cells(3)).not.toEqual([])

  errors.mockClear()
  const reading = made.startQuery()
  made.cancelThread()
  await reading
  expect([made.isCanceled(), errors.mock.calls]).toEqual([true, []])
})

test('a canceled read doesn’t affect the next one, and a temporary error while counting doesn’t cause all records to be read', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const made = await open('monuments', 'monuments-0')
  const { fetch } = window
  const asked: string[] = []
  let status = 0
  vi.spyOn(window, 'fetch').mockImplementation(async (address, init) => {
    asked.push(String(address))
    if (!asked.at(-1)!.includes('returnCountOnly')) return fetch(address, init)
    await new Promise((resolve) => setTimeout(resolve, 200))
    return status ? new Response('', { status }) : fetch(address, init)
  })
  const former = made.refresh()
  await expect.poll(() => asked.join()).toContain('returnCountOnly')
  await made.refresh()
  await former
  await expect.poll(() => cells(1)).not.toEqual([])
  await userEvent.click(row(1))
  await expect.poll(() => made.graphicsLayer.graphics).toHaveLength(1)

  asked.length = 0
  status = 503
  await made.refresh()
  expect(asked.filter((address) => !address.includes('returnCountOnly'))).toEqual([])
  expect(all('.records > .toolkit-loading button')).toHaveLength(1)

  // Some services always respond like this, because they can't count.
  for (status of [500, 501]) {
    await made.refresh()
    expect(footer()).toContain('2,600 features')
  }
})

test('related records are sorted by source record, and can be refreshed; if there are none, a message says so', async () => {
  map = await openWebMap('demonstration')
  const [originalInfo, shipInfo] = [await infoOf('requests'), await infoOf('comments')]
  const layer = (await originalInfo.getLayerObject()) as FeatureLayer
  const { id, relatedTableId, name } = layer.relationships[0]!
  const relationship = { id, relatedTableId, name, objectIdField: 'OBJECTID', shipInfo, opened: false }
  const made = place(new RelationshipTable({ relationship, originalInfo, nls }))
  const everyone = await layer.queryIds({ where: '1=1' })
  const related = await layer.queryRelatedFeatures(
    Object.assign(new RelationshipQuery(), {
      objectIds: everyone,
      relationshipId: id,
      outFields: ['*'],
    }),
  )
  const sources = Object.keys(related).map(Number)
  const without = everyone.filter((source) => !sources.includes(Number(source)))
  const [first, second] = sources as [number, number]
  const count = related[first]!.features.length + related[second]!.features.length

  await made.startQuery({ layer, selectedIds: [second, first] })
  expect([footer(), relationship.opened]).toEqual([`${count} features 0 selected`, true])
  // Other tools that read the same table still get all of its fields.
  expect(descriptionOf(made.relatedTableUrl)!.fields).toHaveLength(made.tableDefinition!.fields.length)
  expect(all('.title.sortable')).toEqual([])
  await expect.poll(() => all('.body .row')).toHaveLength(count)
  expect(made.getSelectedRows()).toEqual([])
  await userEvent.click(row(0))
  const shown = related[first]!.features[0]!.attributes['OBJECTID']
  expect(made.getSelectedRows()).toEqual([shown])

  const fetches = vi.spyOn(window, 'fetch')
  await made.startQuery({ layer, selectedIds: [second, first] })
  expect(fetches).not.toHaveBeenCalled()
  await made.refresh()
  expect(fetches).toHaveBeenCalled()
  expect(made.getSelectedRows()).toEqual([])

  vi.spyOn(console, 'error').mockImplementation(() => {})
  fetches.mockRejectedValue(new Error('No power.'))
  await made.startQuery({ layer, selectedIds: [second] })
  expect([made.tableCreated, all('.toolkit-loading')[0]!.textContent]).toEqual([
    false,
    expect.stringContaining('No power.'),
  ])
  fetches.mockRestore()

  await made.startQuery({ layer, selectedIds: without.slice(0, 1) })
  expect(all('.notice').map(({ textContent }) => textContent)).toContain(nls.noRelatedRecords)
  await made.startQuery({ layer, selectedIds: [second, first] })
  await expect.poll(() => all('.body .row')).toHaveLength(count)
})

test('all related records are shown, even if their table doesn’t specify its ID field', async () => {
  map = await openWebMap('demonstration')
  const originalInfo = await infoOf('requests')
  const layer = (await originalInfo.getLayerObject()) as FeatureLayer
  const { id, relatedTableId, name } = layer.relationships[0]!
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation(async (request, options) => {
    const answer = await fetch(request, options)
    const text = (await answer.text()).replace(/"objectIdField":"\w+",?/, '')
    return new Response(text, answer)
  })
  const relationship = { id, relatedTableId, name, objectIdField: '' }
  const made = place(new RelationshipTable({ relationship, originalInfo, nls }))
  const selectedIds = await layer.queryIds({ where: 'OBJECTID < 40' })
  await made.startQuery({ layer, selectedIds })
  const related = await layer.queryRelatedFeatures(
    Object.assign(new RelationshipQuery(), { objectIds: selectedIds, relationshipId: id, outFields: ['*'] }),
  )
  const count = Object.values(related).reduce((sum, { features }) => sum + features.length, 0)
  expect(count).toBeGreaterThan(2)
  expect(footer()).toBe(`${count} features 0 selected`)
  expect(made.grid!.rowCount).toBe(count)
})
