import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import PopupBase from 'corvane/PopupBase'
import { descriptionOf } from 'corvane/tasks/normalizeRecords'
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

const findLayerInfo = async (id: string): Promise<LayerInfo> =>
  (await utils.readLayerInfosFromMap(map)).find((info) => info.id === id)!

function addToPage<T extends RecordsTable>(newTable: T): T {
  const container = document.createElement('div')
  container.style.cssText = 'position: absolute; inset: auto 0 0; height: 300px'
  document.getElementById(kestoConfig.layoutId)!.append(container)
  table = newTable.placeAt(container)
  newTable.startup()
  newTable.active()
  return newTable
}

async function open(webMap: string, layerId: string, options: Partial<FeatureTableOptions> = {}) {
  map = await openWebMap(webMap)
  const layerInfo = await findLayerInfo(layerId)
  const configedInfo = utils.getConfigInfoFromLayerInfo(layerInfo)
  const featureTable = addToPage(new FeatureTable({ map, layerInfo, configedInfo, nls, ...options }))
  await featureTable.startQuery()
  return featureTable
}

const findAll = (selector: string) => [...table!.domNode.querySelectorAll<HTMLElement>(selector)]
const footer = () =>
  findAll('.footer')[0]!
    .textContent!.replace(/\u00a0+/g, ' ')
    .trim()
const row = (index: number) => findAll(`.body [aria-rowindex="${index + 2}"]`)[0]!
const cells = (index: number) =>
  [...(row(index)?.querySelectorAll('.cell') ?? [])].map(({ textContent }) => textContent)
const filterBy = (expr: string) => ({ expr, parts: [], logicalOperator: 'AND' as const })

test('zooming to records shows a message only if none of them exist anymore', async () => {
  const featureTable = await open('monuments', 'monuments-0')
  featureTable.selectionRows = [2, 999_999]
  await featureTable.zoomTo()
  expect(document.querySelector('[role=alertdialog]')).toBeNull()
  featureTable.selectionRows = [999_999]
  await featureTable.zoomTo()
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('Data not available!')
})

test.each([
  { layer: 0, isSortable: true },
  { layer: 1, isSortable: false },
  { layer: 2, isSortable: false },
  { layer: 3, isSortable: false },
  { layer: 4, isSortable: true },
])(
  'shows all records of layer monuments-$layer, and allows sorting if its service supports that',
  async ({ layer, isSortable }) => {
    const { grid } = await open('monuments', `monuments-${layer}`)
    expect(footer()).toBe('2,600 features 0 selected')
    expect(!!findAll('.title.sortable').length).toBe(isSortable)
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
  const featureTable = await open('monuments', 'monuments-0')
  await expect.poll(() => cells(3)).not.toEqual([])
  await userEvent.click(row(1))
  await userEvent.click(row(2), { modifiers: ['Control'] })
  await expect.poll(() => featureTable.graphicsLayer.graphics).toHaveLength(2)
  featureTable.setFilterObj(filterBy("KIND = 'mill'"))
  await featureTable.startQuery()
  await expect.poll(() => cells(0)[2]).toBe('Mill')
  expect(featureTable.getSelectedRows()).toEqual([2])
  await expect.poll(() => featureTable.graphicsLayer.graphics).toHaveLength(1)
  const millCount = featureTable.grid!.rowCount

  await map.centerAndZoom(map.extent.getCenter(), 17)
  featureTable.matchingMap = true
  await featureTable.startQuery()
  await expect.poll(() => featureTable.grid!.rowCount).toBeLessThan(millCount)
  expect(featureTable.grid!.rowCount).toBeGreaterThan(0)
  // After the map has moved, the table shows the records of the new extent.
  await map.centerAndZoom(map.extent.getCenter(), 9)
  await expect.poll(() => featureTable.grid!.rowCount).toBe(millCount)
  expect(featureTable.isPartial).toBe(true)
  featureTable.setFilterObj(null)
  featureTable.matchingMap = false
  await featureTable.refresh()
  await expect.poll(() => featureTable.grid!.rowCount).toBe(2600)
})

test('all records are shown, even if the service returns fewer at a time than it says', async () => {
  const featureTable = await open('monuments', 'monuments-4')
  // The layer has lost the column GONE since it was configured.
  featureTable.configedInfo.layer.fields = [{ name: 'OBJECTID', show: false }, { name: 'GONE' }]
  featureTable.setFilterObj(filterBy('OBJECTID <= 130'))
  await featureTable.startQuery()
  await expect.poll(() => featureTable.grid!.rowCount).toBe(130)
  row(0).focus()
  await userEvent.keyboard('{End}')
  await expect.poll(() => cells(129)[0]).toBe('130')
  expect(cells(129).length).toBeGreaterThan(1)
})

test('the table can show only the selected records, and then all of them again', async () => {
  const featureTable = await open('monuments', 'monuments-0')
  await expect.poll(() => cells(3)).not.toEqual([])
  for (const index of [1, 3]) await userEvent.click(row(index), { modifiers: ['Control'] })
  featureTable.toggleSelectedRecords()
  await expect.poll(() => featureTable.grid!.rowCount).toBe(2)
  expect([cells(0)[0], cells(1)[0], featureTable.showSelected]).toEqual(['2', '4', true])
  featureTable.clearSelection(true)
  await expect.poll(() => featureTable.grid!.rowCount).toBe(2600)
  expect([footer(), featureTable.showSelected]).toEqual(['2,600 features 0 selected', false])
  expect(featureTable.graphicsLayer.graphics).toEqual([])
})

test('double-clicking a row opens its pop-up on the map, and closing the pop-up deselects the row', async () => {
  const featureTable = await open('world-cities', 'great-cities')
  await expect.poll(() => cells(4)).not.toEqual([])
  const [name] = cells(4)
  await userEvent.dblClick(row(4))
  const popup = map.infoWindow as PopupBase
  expect(popup).toBeInstanceOf(PopupBase)
  await expect.poll(() => popup.isShowing && popup.getSelectedFeature()?.attributes['NAME']).toBe(name)
  expect(featureTable.graphicsLayer.graphics).toHaveLength(1)
  popup.hide()
  expect([featureTable.getSelectedRows(), featureTable.graphicsLayer.graphics]).toEqual([[], []])

  await userEvent.dblClick(row(3))
  await expect.poll(() => popup.isShowing).toBe(true)
  // Clicking another row closes the pop-up, and that row stays selected.
  await userEvent.click(row(5))
  expect(popup.isShowing).toBe(false)
  expect(featureTable.getSelectedRows()).toHaveLength(1)
})

test('on a map without levels, zooming to one record after another stops at 1:1,000', async () => {
  await open('united-states', 'cities_0')
  const popup = map.infoWindow as PopupBase
  for (const index of [0, 1, 2, 3, 4, 5]) {
    await userEvent.dblClick(row(index))
    const getPopupName = () => popup.isShowing && popup.getSelectedFeature()?.attributes['NAME']
    await expect.poll(() => cells(index).includes(String(getPopupName()))).toBe(true)
  }
  expect(map.getScale()).toBeCloseTo(1000)
})

test('an exported file matches the table: all pages with its filter, order, and columns, or only the selected rows', async () => {
  const files = catchDownloads()
  const featureTable = await open('monuments', 'monuments-0')
  featureTable.setFilterObj(filterBy('VISITORS > 5000'))
  await featureTable.startQuery()
  const grid = featureTable.grid!
  grid.columns = grid.columns.map((column) => ({
    ...column,
    hidden: !['NAME', 'KIND', 'VISITORS'].includes(column.field),
  }))
  await userEvent.click(findAll('.title')[2]!)
  await expect.poll(() => Number(cells(0)[2]?.replace(',', ''))).toBeLessThan(5100)
  await featureTable.exportToCSV('monuments')
  const lines = (await files[0]!.text).trim().split('\r\n')
  expect([files[0]!.name, lines[0]]).toEqual(['monuments.csv', 'Name,Type,Visitors per year'])
  expect(lines.length).toBe(grid.rowCount + 1)
  expect(grid.rowCount).toBeGreaterThan(1000)
  const visitors = lines.slice(1).map((line) => Number(line.split(',')[2]))
  expect(visitors).toEqual(visitors.toSorted((a, b) => a - b))

  await userEvent.click(row(0))
  await featureTable.exportToCSV()
  expect([files[1]!.name, (await files[1]!.text).trim().split('\r\n').length]).toEqual(['Monuments.csv', 2])
  featureTable.clearSelection()
  featureTable.setFilterObj(filterBy('VISITORS < 0'))
  await featureTable.startQuery()
  await featureTable.exportToCSV()
  expect((await files[2]!.text).trim().split('\r\n')).toHaveLength(1)
})

test('a file that is exported while the records for a new filter are loading doesn’t contain the previous ones', async () => {
  const files = catchDownloads()
  const featureTable = await open('monuments', 'monuments-0')
  featureTable.setFilterObj(filterBy('OBJECTID < 40'))
  await featureTable.startQuery()
  featureTable.setFilterObj(filterBy('OBJECTID < 10'))
  const reading = featureTable.startQuery()
  await featureTable.exportToCSV()
  await reading
  expect((await files[0]!.text).trim().split('\r\n')).toHaveLength(10)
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
  const layerInfo = await findLayerInfo('held')
  const configedInfo = utils.getConfigInfoFromLayerInfo(layerInfo)
  const featureTable = addToPage(new FeatureTable({ map, layerInfo, configedInfo, nls }))
  await featureTable.startQuery()
  await expect.poll(() => featureTable.grid!.rowCount).toBe(39)
  expect([featureTable.isSupportQueryToServer(), featureTable.isSupportQueryOnClient()]).toEqual([
    false,
    true,
  ])
  await userEvent.click(row(0))
  await expect.poll(() => featureTable.graphicsLayer.graphics).toHaveLength(1)
  await map.centerAndZoom(map.extent.getCenter(), 16)
  featureTable.matchingMap = true
  await featureTable.startQuery()
  await expect.poll(() => featureTable.grid!.rowCount).toBeLessThan(39)
})

test('a filtered table shows how many of all records it contains, and a button to end the filter', async () => {
  const featureTable = await open('monuments', 'monuments-0')
  featureTable.setFilterObj(filterBy("KIND = 'mill'"))
  await featureTable.startQuery()
  expect(footer()).toContain(
    `${await featureTable.layer!.queryCount({ where: "KIND = 'mill'" })} of 2,600, filtered`,
  )
  await userEvent.click(findAll('.end-filter')[0]!)
  await expect.poll(footer).toBe('2,600 features 0 selected')
  expect([featureTable.getFilterObj(), featureTable.isPartial]).toEqual([null, false])
})

test('a CSV layer has a table', async () => {
  const featureTable = await open('every-kind', 'counts')
  expect(await featureTable.layerInfo.getSupportTableInfo()).toMatchObject({
    isSupportedLayer: true,
    isSupportQuery: true,
  })
  await expect.poll(() => featureTable.grid!.rowCount).toBe(featureTable.layer!.graphics.length)
  expect(featureTable.grid!.rowCount).toBeGreaterThan(0)
})

test('clicking a row of live data marks its vehicle, even if the vehicle has moved since', async () => {
  map = await openWebMap('control-room')
  const buses = map.getLayer('buses') as unknown as StreamLayer
  await expect.poll(() => buses.getLatestObservations().length).toBeGreaterThan(5)
  const layerInfo = await findLayerInfo('buses')
  const configedInfo = utils.getConfigInfoFromLayerInfo(layerInfo)
  const featureTable = addToPage(new FeatureTable({ map, layerInfo, configedInfo, nls }))
  await featureTable.startQuery()
  await expect.poll(() => row(0)).toBeTruthy()
  await new Promise((resolve) => buses.on('message', resolve))
  await new Promise((resolve) => buses.on('message', resolve))
  await userEvent.click(row(0))
  await expect.poll(() => featureTable.graphicsLayer.graphics).toHaveLength(1)
  expect(document.querySelector('.kesto-message')).toBeNull()
})

test('a failed read shows a button to try again, and a canceled one reports no error', async () => {
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  const featureTable = await open('monuments', 'monuments-0')
  await expect.poll(() => cells(3)).not.toEqual([])
  errors.mockClear()
  const { fetch } = window
  const fetchSpy = vi
    .spyOn(window, 'fetch')
    .mockImplementation(async () => new Response('<html>', { status: 500 }))
  await featureTable.refresh()
  const findRetryButton = () => findAll('.records > .toolkit-loading button')[0]
  await expect.poll(findRetryButton).toBeTruthy()
  fetchSpy.mockImplementation(fetch)
  await userEvent.click(findRetryButton()!)
  await expect.poll(findRetryButton).toBeUndefined()
  await expect.poll(() => cells(3)).not.toEqual([])

  errors.mockClear()
  const reading = featureTable.startQuery()
  featureTable.cancelThread()
  await reading
  expect([featureTable.isCanceled(), errors.mock.calls]).toEqual([true, []])
})

test('a canceled read doesn’t affect the next one, and a temporary error while counting doesn’t cause all records to be read', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const featureTable = await open('monuments', 'monuments-0')
  const { fetch } = window
  const urls: string[] = []
  let status = 0
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
    urls.push(String(input))
    if (!urls.at(-1)!.includes('returnCountOnly')) return fetch(input, init)
    await new Promise((resolve) => setTimeout(resolve, 200))
    return status ? new Response('', { status }) : fetch(input, init)
  })
  const canceled = featureTable.refresh()
  await expect.poll(() => urls.join()).toContain('returnCountOnly')
  await featureTable.refresh()
  await canceled
  await expect.poll(() => cells(1)).not.toEqual([])
  await userEvent.click(row(1))
  await expect.poll(() => featureTable.graphicsLayer.graphics).toHaveLength(1)

  urls.length = 0
  status = 503
  await featureTable.refresh()
  expect(urls.filter((url) => !url.includes('returnCountOnly'))).toEqual([])
  expect(findAll('.records > .toolkit-loading button')).toHaveLength(1)

  // Some services always respond like this, because they can't count.
  for (status of [500, 501]) {
    await featureTable.refresh()
    expect(footer()).toContain('2,600 features')
  }
})

test('related records are sorted by source record, and can be refreshed; if there are none, a message says so', async () => {
  map = await openWebMap('demonstration')
  const [originalInfo, shipInfo] = [await findLayerInfo('requests'), await findLayerInfo('comments')]
  const layer = (await originalInfo.getLayerObject()) as FeatureLayer
  const { id, relatedTableId, name } = layer.relationships[0]!
  const relationship = { id, relatedTableId, name, objectIdField: 'OBJECTID', shipInfo, opened: false }
  const relatedTable = addToPage(new RelationshipTable({ relationship, originalInfo, nls }))
  const allIds = await layer.queryIds({ where: '1=1' })
  const related = await layer.queryRelatedFeatures(
    Object.assign(new RelationshipQuery(), {
      objectIds: allIds,
      relationshipId: id,
      outFields: ['*'],
    }),
  )
  const sources = Object.keys(related).map(Number)
  const unrelated = allIds.filter((source) => !sources.includes(Number(source)))
  const [first, second] = sources as [number, number]
  const count = related[first]!.features.length + related[second]!.features.length

  await relatedTable.startQuery({ layer, selectedIds: [second, first] })
  expect([footer(), relationship.opened]).toEqual([`${count} features 0 selected`, true])
  // Other tools that read the same table still get all of its fields.
  expect(descriptionOf(relatedTable.relatedTableUrl)!.fields).toHaveLength(
    relatedTable.tableDefinition!.fields.length,
  )
  expect(findAll('.title.sortable')).toEqual([])
  await expect.poll(() => findAll('.body .row')).toHaveLength(count)
  expect(relatedTable.getSelectedRows()).toEqual([])
  await userEvent.click(row(0))
  const firstId = related[first]!.features[0]!.attributes['OBJECTID']
  expect(relatedTable.getSelectedRows()).toEqual([firstId])

  const fetchSpy = vi.spyOn(window, 'fetch')
  await relatedTable.startQuery({ layer, selectedIds: [second, first] })
  expect(fetchSpy).not.toHaveBeenCalled()
  await relatedTable.refresh()
  expect(fetchSpy).toHaveBeenCalled()
  expect(relatedTable.getSelectedRows()).toEqual([])

  vi.spyOn(console, 'error').mockImplementation(() => {})
  fetchSpy.mockRejectedValue(new Error('No power.'))
  await relatedTable.startQuery({ layer, selectedIds: [second] })
  expect([relatedTable.tableCreated, findAll('.toolkit-loading')[0]!.textContent]).toEqual([
    false,
    expect.stringContaining('No power.'),
  ])
  fetchSpy.mockRestore()

  await relatedTable.startQuery({ layer, selectedIds: unrelated.slice(0, 1) })
  expect(findAll('.notice').map(({ textContent }) => textContent)).toContain(nls.noRelatedRecords)
  await relatedTable.startQuery({ layer, selectedIds: [second, first] })
  await expect.poll(() => findAll('.body .row')).toHaveLength(count)
})

test('all related records are shown, even if their table doesn’t specify its ID field', async () => {
  map = await openWebMap('demonstration')
  const originalInfo = await findLayerInfo('requests')
  const layer = (await originalInfo.getLayerObject()) as FeatureLayer
  const { id, relatedTableId, name } = layer.relationships[0]!
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation(async (request, options) => {
    const response = await fetch(request, options)
    const text = (await response.text()).replace(/"objectIdField":"\w+",?/, '')
    return new Response(text, response)
  })
  const relationship = { id, relatedTableId, name, objectIdField: '' }
  const relatedTable = addToPage(new RelationshipTable({ relationship, originalInfo, nls }))
  const selectedIds = await layer.queryIds({ where: 'OBJECTID < 40' })
  await relatedTable.startQuery({ layer, selectedIds })
  const related = await layer.queryRelatedFeatures(
    Object.assign(new RelationshipQuery(), { objectIds: selectedIds, relationshipId: id, outFields: ['*'] }),
  )
  const count = Object.values(related).reduce((sum, { features }) => sum + features.length, 0)
  expect(count).toBeGreaterThan(2)
  expect(footer()).toBe(`${count} features 0 selected`)
  expect(relatedTable.grid!.rowCount).toBe(count)
})

test('a record that belongs to several selected ones is shown and counted once', async () => {
  map = await openWebMap('demonstration')
  const originalInfo = await findLayerInfo('comments')
  const layer = (await originalInfo.getLayerObject()) as FeatureLayer
  const { id, relatedTableId, name } = layer.relationships[0]!
  const relationship = { id, relatedTableId, name, objectIdField: '' }
  const relatedTable = addToPage(new RelationshipTable({ relationship, originalInfo, nls }))
  const { features } = await layer.queryFeatures({ where: 'OBJECTID <= 20', outFields: ['*'] })
  const requestIds = new Set(features.map(({ attributes }) => attributes['REQUEST_ID']))
  expect(requestIds.size).toBeLessThan(features.length)
  const selectedIds = features.map(({ attributes }) => attributes['OBJECTID'] as number)
  await relatedTable.startQuery({ layer, selectedIds })
  expect(footer()).toBe(`${requestIds.size} features 0 selected`)
})
