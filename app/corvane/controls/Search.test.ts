import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import config from '../config'
import Point from '../geometry/Point'
import FeatureLayer from '../layers/FeatureLayer'
import OrluneTiledMapServiceLayer from '../layers/OrluneTiledMapServiceLayer'
import CorvaneMap from '../map'
import AddressCandidate from '../tasks/AddressCandidate'
import Locator, { type AddressFields, type AddressParameters } from '../tasks/locator'
import type Popup from './Popup'
import Search, { type SearchOptions, type SearchResponse, type SearchSource } from './Search'

const services = inject('services')
const createLayer = (path: string) =>
  new FeatureLayer(`${services}${path}`, { mode: FeatureLayer.MODE_SELECTION })
const parcels: SearchSource = {
  name: 'Parcels',
  featureLayer: createLayer('/server/rest/services/Planning/LandAndBuildings/MapServer/6'),
  searchFields: ['PARCEL_NO', 'ADDRESS', 'OWNER', 'ZONE', 'AREA_M2'],
  outFields: ['*'],
}
const countries: SearchSource = {
  name: 'Countries',
  featureLayer: createLayer('/server/rest/services/World/MapServer/2'),
}
const createFailingSource = (failure: string): SearchSource => ({
  name: failure,
  locator: new Locator(`${services}/switch/${failure}/server/rest/services/World/GeocodeServer`),
  singleLineFieldName: 'SingleLine',
})

/** A geocoding service that holds its responses back until the test releases them. */
class SlowLocator extends Locator {
  releases: (() => Promise<unknown>)[] = []

  override suggestLocations(...args: Parameters<Locator['suggestLocations']>) {
    return this.#delay(super.suggestLocations(...args))
  }

  override addressToLocations(parameters: AddressParameters | AddressFields) {
    return this.#delay(super.addressToLocations(parameters as AddressParameters))
  }

  #delay<T>(request: Promise<T>) {
    const response = new Promise<T>((resolve, reject) => {
      this.releases.push(() =>
        request.then(resolve, reject).then(() => new Promise((next) => setTimeout(next))),
      )
    })
    return Object.assign(response, { cancel: () => {} })
  }
}

let map: CorvaneMap
let search: Search
let responses: SearchResponse[]

beforeEach(async () => {
  config.defaults.geocodeService = `${services}/server/rest/services/World/GeocodeServer`
  const container = document.createElement('div')
  container.style.cssText = 'width: 700px; height: 500px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [10, 50], zoom: 4 })
  map.addLayer(new OrluneTiledMapServiceLayer(`${services}/server/rest/services/Light/MapServer`))
  await vi.waitUntil(() => map.loaded)
})
afterEach(() => {
  search.destroy()
  map.destroy()
  map.container.remove()
  config.defaults.geocodeService = ''
})

function open(options: SearchOptions = {}): Search {
  search = new Search({ map, ...options })
  document.body.prepend(search.domNode)
  responses = []
  search.on('search-results', (response) => responses.push(response))
  search.startup()
  return search
}

const popupText = () => (map.infoWindow as Popup)._content.textContent
const options = () => [...search.domNode.querySelectorAll<HTMLElement>('[role=option]')]
const isShown = (menu: 'Suggestions' | 'NoResults') => search.containerNode.classList.contains(`show${menu}`)
const getActiveName = () => {
  const id = search.inputNode.getAttribute('aria-activedescendant')
  return id && document.getElementById(id)!.textContent
}

async function type(text: string): Promise<void> {
  await userEvent.fill(search.inputNode, text)
  await expect.poll(() => isShown('Suggestions')).toBe(true)
}

it('finds a misspelled place by keyboard, moves the map there, and opens a pop-up', async () => {
  open()
  await type('amstrdam')
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  const name = options()[1]!.textContent!
  expect([getActiveName(), name]).toEqual([name, expect.stringContaining('Amsterdam')])
  const selected = new Promise<object>((resolve) => search.on('select-result', resolve))
  await userEvent.keyboard('{Enter}')
  expect(await selected).toMatchObject({ result: { name }, source: search.defaultSource, sourceIndex: 0 })
  await expect.poll(() => map.infoWindow.isShowing).toBe(true)
  expect(popupText()).toContain(name)
  expect(search.domNode.querySelector('[role=status]')!.textContent).toBe(name)
  const point = search.selectedResult!.feature!.geometry as Point
  expect([map.extent.contains(point), map.getScale() < 2_000_000]).toEqual([true, true])
  expect(map.graphics.graphics).toEqual([search.highlightGraphic])
  expect([search.value, isShown('Suggestions')]).toEqual([name, false])
  expect(search.magicKey).toBeTruthy()

  // The key belongs to the suggestion, not to text that is typed afterward.
  await userEvent.fill(search.inputNode, 'Vienna, Austria')
  expect(search.magicKey).toBe(null)
  await userEvent.keyboard('{Enter}')
  await expect.poll(popupText).toContain('Vienna')

  const onClear = vi.fn()
  search.on('clear-search', onClear)
  await userEvent.click(search.clearNode)
  expect([search.value, map.graphics.graphics.length, map.infoWindow.isShowing]).toEqual(['', 0, false])
  expect(onClear).toHaveBeenCalledOnce()
})

it('finds records of a layer by name, coded value, and number, and by text with quotes', async () => {
  open({ sources: [parcels], maxResults: 3 })
  const findAttributes = async (text: string) => {
    const results = (await search.search(text))?.[0] ?? []
    return results.map(({ feature }) => feature!.attributes)
  }
  const [first] = await findAttributes("O'Brien")
  expect(first!['OWNER']).toContain("O'Brien")
  const central = await findAttributes('central business')
  expect(central.map(({ ZONE }) => ZONE)).toEqual(['B-4', 'B-4', 'B-4'])
  const area = first!['AREA_M2']
  expect((await findAttributes(String(area))).some(({ AREA_M2 }) => AREA_M2 === area)).toBe(true)
  expect(await findAttributes("x' or '1'='1")).toEqual([])
  expect(search.noResultsMenuNode.textContent).toContain(`"x' or '1'='1"`)
  expect(responses.map(({ numErrors }) => numErrors)).toEqual([0, 0, 0, 0])

  // A suggested record is found by its ID, even if others contain the same text.
  await type(String(first!['ADDRESS']).slice(0, 8))
  const name = options()[1]!.textContent
  await userEvent.click(options()[1]!)
  await expect.poll(() => search.selectedResult?.name).toBe(name)
  expect(search.searchResults![0]).toHaveLength(1)
})

it("searches several sources at once, and isn't held up by those that fail or don't respond", async () => {
  open({
    sources: [createFailingSource('never'), countries, createFailingSource('error:500')],
    activeSourceIndex: 'all',
  })
  await type('land')
  const headers = [...search.suggestionsNode.querySelectorAll('.menuHeader')]
  expect(headers.map(({ textContent }) => textContent)).toEqual(['Countries'])
  expect(search.suggestionsNode.textContent).toContain("“error:500” didn't respond.")

  await userEvent.keyboard('{Enter}')
  await vi.waitUntil(() => responses.length)
  expect(responses[0]).toMatchObject({ activeSourceIndex: 'all', value: 'land', numErrors: 2 })
  expect(Object.keys(responses[0]!.results!)).toEqual(['1'])
  expect(search.selectedResult!.name).toMatch(/land/i)
  expect(search.noResultsMenuNode.textContent).toContain("“never” didn't respond.")
  const getStatus = () => search.domNode.querySelector('[role=status]')!.textContent
  await expect.poll(getStatus).toContain(`${search.selectedResult!.name} “never” didn't respond.`)

  search.activeSourceIndex = 2
  await search.search()
  expect(search.noResultsMenuNode.textContent).not.toContain('No results')
  await userEvent.click(search.noResultsMenuNode.querySelector('button')!)
  await vi.waitUntil(() => responses.length === 3)

  // One source found nothing, but the one that failed might have.
  search.activeSourceIndex = 'all'
  search.sources = [countries, createFailingSource('error:500')]
  search.value = 'xyzzy'
  await search.search()
  expect(search.noResultsMenuNode.textContent).toBe("“error:500” didn't respond.Try again")
})

it("late suggestions and results of an older search don't replace newer ones", async () => {
  const locator = new SlowLocator(config.defaults.geocodeService)
  open({ sources: [{ locator, singleLineFieldName: 'SingleLine' }, countries], suggestionDelay: 1 })
  await userEvent.fill(search.inputNode, 'par')
  await vi.waitUntil(() => locator.releases.length === 1)
  await userEvent.fill(search.inputNode, 'vienn')
  await vi.waitUntil(() => locator.releases.length === 2)
  await locator.releases[1]!()
  await expect.poll(() => options()[0]?.textContent).toMatch(/^Vienn/)
  await locator.releases[0]!()
  expect(options()[0]!.textContent).toMatch(/^Vienn/)

  // The caller of the older search still gets its results.
  const older = search.search('Paris, France')
  const newer = search.search({ text: 'Norway', index: 1 })
  expect((await newer)![1]![0]!.name).toBe('Norway')
  await locator.releases[2]!()
  expect((await older)![0]![0]!.name).toMatch(/Paris/)
  expect([responses.length, search.selectedResult!.name]).toEqual([1, 'Norway'])

  await userEvent.fill(search.inputNode, 'swed')
  await vi.waitUntil(() => locator.releases.length === 4)
  await userEvent.keyboard('{Escape}')
  await locator.releases[3]!()
  expect(isShown('Suggestions')).toBe(false)

  // If the user continues typing during a search, its results are ignored.
  await userEvent.keyboard('{Enter}')
  await vi.waitUntil(() => locator.releases.length === 5)
  await userEvent.keyboard('en')
  expect(search.isLoading).toBe(false)
  await locator.releases[4]!()
  expect([responses.length, search.value]).toEqual([1, 'sweden'])
})

it("leaves out results that the service can't locate", async () => {
  const locator = new Locator(config.defaults.geocodeService)
  const createCandidate = (x: number | string) =>
    new AddressCandidate({ address: `At ${x}`, location: { x, y: x } as never })
  locator.addressToLocations = () =>
    Object.assign(Promise.resolve([createCandidate('NaN'), createCandidate(10)]), { cancel: () => {} })
  open({ sources: [{ locator }] })
  expect((await search.search('somewhere'))![0]!.map(({ name }) => name)).toEqual(['At 10'])
})

it('finds the address and the records at a location', async () => {
  open({ activeSourceIndex: 'all' })
  search.sources = [search.defaultSource, countries]
  const results = await search.search([16.37, 48.21])
  expect(results![0]![0]!.name).toBe('Vienna, Austria')
  expect(results![1]!.map(({ name }) => name)).toEqual(['Austria'])
  expect((await search._reverseGeocodePoint(0, new Point(16.37, 48.21)))[0]!.feature!.attributes).toEqual({
    score: 100,
  })
})

it('shows each result as configured for its source', async () => {
  const labelOnly: SearchSource = {
    ...countries,
    enableHighlight: false,
    enableLabel: true,
    autoNavigate: false,
  }
  open({ sources: [countries, labelOnly], activeSourceIndex: 'all', autoSelect: false })
  const results = await search.search('Norway')
  const { extent } = map
  const geometries: unknown[] = []
  for (const name of ['highlightGraphic', 'labelGraphic'] as const)
    search.watch(name, (_name, _old, graphic) => geometries.push(graphic?.geometry))
  search.select(results![1]![0]!)
  expect(geometries).toEqual(Array(2).fill(results![1]![0]!.feature!.geometry))
  expect(map.graphics.graphics).toEqual([search.labelGraphic])
  expect(search.labelGraphic!.symbol).toMatchObject({ text: 'Norway' })
  expect(map.extent).toEqual(extent)
  search.select(results![0]![0]!)
  expect(map.graphics.graphics).toEqual([search.highlightGraphic])
  await expect.poll(popupText).toContain('Show other results')
  await expect.poll(() => map.extent.contains(results![0]![0]!.extent!)).toBe(true)
})

it('lets the user select a source by mouse or keyboard, and says what is searched', async () => {
  open({ sources: [{ ...countries, placeholder: 'A country' }, parcels] })
  const onChange = vi.fn()
  search.watch('activeSourceIndex', onChange)
  expect(search.inputNode.placeholder).toBe('A country')
  await userEvent.click(search.sourcesBtnNode)
  await userEvent.keyboard('{ArrowUp}{Enter}')
  expect(onChange).toHaveBeenCalledWith('activeSourceIndex', 0, 'all')
  expect([search.inputNode.placeholder, document.activeElement]).toEqual([
    'Find address or place',
    search.inputNode,
  ])
  search.set('sources', [countries])
  expect(search.containerNode.classList.contains('hasMultipleSources')).toBe(false)
})
