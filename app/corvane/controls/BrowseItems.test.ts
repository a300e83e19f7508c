import Control from 'toolkit/Control'
import { afterEach, expect, inject, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Extent from '../geometry/Extent'
import CorvaneMap from '../map'
import Select from './analysis/form/Select'
import utils from './analysis/utils'
import BrowseItems from './BrowseItems'
import createTitleClause from './browseItems/createTitleClause'
import projectExtent from './browseItems/projectExtent'

const portalUrl = `${inject('services')}/portal`
const plugin = 'corvane/controls/analysis/PluginAnalysisLayers'

afterEach(() => {
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

async function fetchSelf(): Promise<object> {
  return (await fetch(`${portalUrl}/sharing/rest/portals/self?f=json`)).json()
}

const titles = () => [...document.querySelectorAll('.card')].map((card) => card.textContent!.trim())

test.each([
  ['hex', ' title:hex* '],
  [' Hex  bins', ' title:Hex* title:bins* '],
  ['" OR title:(x) -y:z*', ' title:OR* title:title* title:x* title:y* title:z* '],
  ['"*', ''],
])('typed text only matches the beginnings of words in titles: %s', (text, clause) => {
  expect(createTitleClause(text)).toBe(clause)
})

test("an extent across the date line continues beyond the nearer edge, and the original isn't changed", async () => {
  const edge = 20037508.342789244
  const original = new Extent(160, -90, -170, 90, 4326)
  const [east] = (await projectExtent(original, { wkid: 3857 })) as [Extent]
  expect([east.xmin < edge, east.xmax > edge, east.spatialReference.wkid]).toEqual([true, true, 3857])
  expect([original.ymin, original.ymax]).toEqual([-90, 90])
  const [west] = (await projectExtent(new Extent(170, 0, -170, 1, 4326), { wkid: 3857 })) as [Extent]
  expect([west.xmin < -edge, west.xmax < 0]).toEqual([true, true])
})

test('a gallery combines category and title in one search, and resetting it clears both', async () => {
  const browser = new BrowseItems({
    portalUrl,
    self: await fetchSelf(),
    plugin,
    fetchTimeout: 1,
    searchKeypressDelay: 30,
    categories: ['', 'boundaries', 'places'].map((value) => ({ value, label: value || 'all' })),
  }).placeAt(document.body)
  const querySpy = vi.spyOn(browser._portal, 'queryItems')
  browser.startup()
  await expect.poll(() => titles().length).toBe(6)
  const baseQuery = querySpy.mock.lastCall![0].q
  await userEvent.click(document.querySelector('[aria-label="Next page"]')!)
  await expect.poll(() => querySpy.mock.lastCall![0]).toMatchObject({ start: 7, num: 6 })

  const [category] = document.querySelectorAll('select')
  await userEvent.selectOptions(category!, 'places')
  await userEvent.selectOptions(category!, 'boundaries')
  await userEvent.type(document.querySelector('input')!, 'cou')
  await expect.poll(() => querySpy.mock.lastCall![0].q).toBe(`${baseQuery} AND (tags:boundaries) title:cou* `)
  await expect.poll(() => titles().length).toBe(1)
  browser.reset()
  await expect.poll(() => querySpy.mock.lastCall![0].q).toBe(baseQuery)
  browser.destroy()
})

test('names of items are shown as text, and a failed search can be repeated', async () => {
  const browser = new BrowseItems({ portalUrl, fetchTimeout: 1 }).placeAt(document.body)
  const title = '<img src=x onerror="alert(1)">'
  const search = vi.spyOn(browser._portal, 'queryItems')
  search.mockRejectedValueOnce(new Error('The portal is offline.'))
  search.mockResolvedValue({ results: [{ id: 'a', title, snippet: title }], total: 1 })
  void browser._fetchItems('x')
  await expect.poll(() => document.body.textContent).toContain('The portal is offline.')
  await userEvent.click(document.querySelector('.toolkit-loading button')!)
  await expect.poll(() => titles()[0]).toBe(title + title)
  await userEvent.hover(document.querySelector('.card')!)
  await expect.poll(() => document.querySelector('[role=tooltip] p')?.textContent).toBe(title)
  browser.destroy()
  expect(document.querySelector('[role=tooltip]')).toBeNull()
})

test("a ready-to-use layer is added to a tool's layers once, and to the map only if the user wants it there", async () => {
  const node = document.createElement('div')
  node.style.cssText = 'width: 400px; height: 300px'
  document.body.append(node)
  const map = new CorvaneMap(node, { center: [-96.7, 40.8], zoom: 12 })
  const layers: { name?: string; geometryType?: string }[] = [{ name: 'Roads' }]
  const added: string[] = []
  class Tool extends Control {
    map = map
    portalUrl = portalUrl
    portalSelf!: Record<string, unknown>
    signInPromise = Promise.resolve()
    _browsedlg = undefined
    get = () => true
    _getSelf = async () => ({})
    adding: Promise<unknown> = Promise.resolve()
    _handleBrowseItemsSelect = ({ selection: item, layersSelect }: never) => {
      const options = { item, layersSelect, layers, browseDialog: this._browsedlg!, widget: this }
      this.adding = utils.addAnalysisReadyLayer(options)
    }
  }
  const tool = new Tool()
  tool.portalSelf = (await fetchSelf()) as Record<string, unknown>
  tool.on('add-ready-to-use-layer', ({ layer }) => added.push(layer.name))
  const select = new Select().placeAt(document.body)
  select.addOption([{ value: 0, label: 'Roads' }])
  await utils.addReadyToUseLayerOption(tool, [select])
  select.addOption({ value: 'drawn', label: 'Drawn on the map', selected: true })

  for (const addsToMap of [true, false]) {
    await userEvent.selectOptions(select.domNode, 'browse')
    await expect.poll(() => titles().some((title) => title.startsWith('Districts'))).toBe(true)
    const checkbox = document.querySelector<HTMLInputElement>('[name=addlayer]')!
    checkbox.checked = addsToMap
    const card = [...document.querySelectorAll<HTMLElement>('.card')].find(({ textContent }) =>
      textContent!.trim().startsWith('Districts'),
    )!
    await userEvent.click(card)
    await tool.adding
    expect(select.value).toBe(1)
    expect(select.getOptions().map(({ value }) => value)).toEqual([0, 1, '', 'browse', 'drawn'])
  }
  expect(layers[1]).toMatchObject({ name: 'Districts', geometryType: 'corvaneGeometryPolygon' })
  await expect.poll(() => added).toEqual(['Districts'])
  await userEvent.selectOptions(select.domNode, 'browse')
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => select.value).toBe(1)
  tool.destroy()
  expect(document.querySelector('dialog')).toBeNull()
  map.destroy()
})
