import type CorvaneMap from 'corvane/map'
import { afterEach, beforeEach, expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type LayerInfo from '../LayerInfos/LayerInfo'
import LayerInfos from '../LayerInfos/LayerInfos'
import openWebMap from '../openWebMap.fixture'
import FeaturelayerChooserFromMap from './FeaturelayerChooserFromMap'
import LayerChooserFromMap, { type LayerChooserOptions } from './LayerChooserFromMap'
import LayerChooserFromMapWithDropbox from './LayerChooserFromMapWithDropbox'
import QueryableLayerChooserFromMap from './QueryableLayerChooserFromMap'

const services = `${inject('services')}/server/rest/services`
let map: CorvaneMap | undefined

beforeEach(() => page.viewport(1280, 800))
afterEach(() => {
  map?.destroy()
  vi.restoreAllMocks()
})

async function openMap(
  webMap: string | object,
): Promise<NonNullable<LayerChooserOptions['createMapResponse']>> {
  map = await openWebMap(webMap)
  return map.webMapResponse as never
}

function mount<T extends LayerChooserFromMap | LayerChooserFromMapWithDropbox>(control: T): T {
  const layout = document.getElementById('kesto-layout-manager')!
  layout.style.width = `${innerWidth}px`
  control.placeAt(layout, 'only')
  control.startup()
  return control
}

const row = (name: string) => page.getByRole('treeitem', { name, exact: true })

/** Opens all branches, and lists all items, indented by depth. */
async function getOutline(chooser: LayerChooserFromMap): Promise<string[]> {
  await vi.waitUntil(() => chooser.domNode.querySelector('[role="treeitem"]'))
  await expect.poll(() => chooser.domNode.querySelector<HTMLElement>('.notice')!.hidden).toBe(true)
  for (let i = 0; i < chooser.tree!.getAllTreeNodeWidgets().length; i++)
    chooser.tree!.getAllTreeNodeWidgets()[i]!.open()
  return chooser.tree!.getAllTreeNodeWidgets().map(({ depth, item }) => '-'.repeat(depth) + item.name)
}

test('layer choosers offer matching layers, and only branches that contain one', async () => {
  const createMapResponse = await openMap('planning')
  const polygons = mount(new FeaturelayerChooserFromMap({ createMapResponse, types: ['polygon'] }))
  expect(await getOutline(polygons)).toEqual([
    'Land and Buildings',
    '-Buildings',
    '--Houses',
    '-Land',
    '--Parcels',
    '--Zoning',
  ])
  const points = mount(
    new FeaturelayerChooserFromMap({ createMapResponse, types: ['point'], showTable: true }),
  )
  expect(await getOutline(points)).toEqual([
    'Traffic in 2025',
    '-Collisions',
    'Land and Buildings',
    '-Streets and trees',
    '--Trees',
    'Inspections',
  ])
  const { andCombineFilters, createFeaturelayerFilter, createQueryableLayerFilter } = LayerChooserFromMap
  const filter = andCombineFilters([createFeaturelayerFilter(['polyline']), createQueryableLayerFilter()])
  const lines = new LayerChooserFromMap({ createMapResponse, showLayerTypes: ['FeatureLayer'], filter })
  expect((await getOutline(mount(lines))).filter((name) => name.startsWith('-'))).toEqual([
    '-Roadwork',
    '-Streets and trees',
    '--Streets',
  ])
})

test.each([1280, 390])(
  'a layer can be selected by mouse and keyboard on a page %i pixels wide',
  async (width) => {
    await page.viewport(width, 800)
    const createMapResponse = await openMap('planning')
    const chooser = mount(new QueryableLayerChooserFromMap({ createMapResponse }))
    const selections: string[][] = []
    chooser.on('tree-click', () => selections.push(chooser.getSelectedItems().map(({ name }) => name)))
    await userEvent.click(row('Traffic in 2025'))
    await userEvent.click(row('Roadwork'))
    await userEvent.keyboard('{ArrowUp}{Enter}')
    expect(selections).toEqual([['Roadwork'], ['Collisions']])
    const [item] = chooser.getSelectedItems()
    expect(item).toMatchObject({ name: 'Collisions', url: `${services}/Transportation/Traffic/MapServer/0` })
    // The layer has loaded, so that callers can query it at once.
    expect(item!.layerInfo.layerObject).toMatchObject({ loaded: true, geometryType: 'corvaneGeometryPoint' })
  },
)

test('layers whose features are in the page are offered only on request', async () => {
  const createMapResponse = await openMap('every-kind')
  const names = async (options: object) =>
    getOutline(mount(new FeaturelayerChooserFromMap({ createMapResponse, ...options })))
  const others = await names({})
  const all = await names({ showLayerFromFeatureSet: true })
  expect(all.filter((name) => !others.includes(name))).toEqual(['Sketch', '-Lines', '-Areas'])
})

test('type filters also match sublayers, and image filters can require support for queries', async () => {
  const { map: openedMap, itemInfo } = await openMap('every-kind')
  const infos = (await LayerInfos.getInstance(openedMap, itemInfo)).getLayerInfoArray()
  const accepted = async (filter: (info: LayerInfo) => Promise<boolean>) => {
    const results = await Promise.all(infos.map(filter))
    return infos.filter((_, index) => results[index]).map(({ title }) => title)
  }
  const { createFilterByLayerType, createImageServiceLayerFilter } = LayerChooserFromMap
  expect(await accepted(createFilterByLayerType([]))).toHaveLength(infos.length)
  expect(await accepted(createFilterByLayerType(['GroupLayer']))).toEqual(['Land and Buildings', 'Atlas'])
  expect(await accepted(createImageServiceLayerFilter())).toEqual(['Population'])
  expect(await accepted(createImageServiceLayerFilter(true))).toEqual([])
})

test('slow and failed layers are reported, and the others can be selected in the meantime', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const createMapResponse = await openMap('planning')
  const infos = await LayerInfos.getInstance(createMapResponse.map, createMapResponse.itemInfo)
  const [traffic] = infos.getLayerInfoArray()
  const [collisions] = traffic!.getSubLayers()
  let fail = (_: Error) => {}
  vi.spyOn(collisions!, 'getLayerType').mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject
    }),
  )
  const chooser = mount(new FeaturelayerChooserFromMap({ createMapResponse }))
  await expect.element(page.getByText('Loading more layers...')).toBeVisible()
  await expect.element(row('Land and Buildings')).toBeVisible()
  fail(new Error('Gone.'))
  await expect.element(page.getByText("Some layers can't be loaded.")).toBeVisible()
  await userEvent.click(page.getByRole('button', { name: 'Try again' }))
  expect((await getOutline(chooser)).slice(0, 3)).toEqual(['Traffic in 2025', '-Collisions', '-Roadwork'])
})

test('a map without selectable layers shows a message', async () => {
  const chooser = mount(new LayerChooserFromMap({ createMapResponse: await openMap('light-base-map') }))
  await expect.element(page.getByText('The map has no layer')).toBeVisible()
  expect(chooser.getSelectedItems()).toEqual([])
})

test('a drop-down box shows the selected layers, and closes when the selection changes or on Escape', async () => {
  const createMapResponse = await openMap('planning')
  const layerChooser = new FeaturelayerChooserFromMap({ createMapResponse, multiple: true })
  const box = mount(new LayerChooserFromMapWithDropbox({ layerChooser }))
  const changes: number[] = []
  box.on('selection-change', (layers) => changes.push(layers.length))
  const button = page.getByRole('button', { name: 'Select a layer' })
  await userEvent.click(button)
  await userEvent.click(row('Traffic in 2025'))
  await userEvent.click(row('Collisions'))
  expect([changes, box.layerChooseNode.hidden, box.layerNameNode.textContent]).toEqual([
    [1],
    true,
    'Collisions',
  ])
  expect(document.activeElement).toBe(box.domNode.firstElementChild)
  await userEvent.keyboard('{Enter}')
  // Clearing the selection fires no event.
  await userEvent.click(row('Collisions'))
  expect([changes, box.layerChooseNode.hidden]).toEqual([[1], false])
  await userEvent.click(row('Collisions'))
  expect(changes).toEqual([1, 1])
  await userEvent.keyboard('{Enter}{Tab}{Escape}')
  expect(box.layerChooseNode.hidden).toBe(true)
})
