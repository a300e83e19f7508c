import { afterEach, expect, inject, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import FeatureLayer from '../../layers/FeatureLayer'
import type { LayerDefinitionJSON } from '../../layers/features/description'
import type CorvaneMap from '../../map'
import orluneUtils from '../../orlune/utils'
import waitForAllLayers from '../../orlune/waitForAllLayers.fixture'
import { fromJson } from '../../symbols/jsonUtils'
import TemplatePicker, { type TemplatePickerOptions } from './TemplatePicker'
import TemplatePickerItem from './TemplatePickerItem'
import calculateLayout, { type Count } from './templatePicker/calculateLayout'

const services = inject('services')
const server = `${services}/server/rest/services`
orluneUtils.orluneUrl = `${services}/portal/sharing/rest/content/items/`

let picker: TemplatePicker | undefined
let map: CorvaneMap | undefined
afterEach(() => {
  picker?.destroy()
  map?.destroy()
  map?.container.remove()
  picker = map = undefined
  vi.restoreAllMocks()
})

function open(options: TemplatePickerOptions): { changes: () => number } {
  picker = new TemplatePicker({ style: 'width: 300px', ...options }).placeAt(document.body)
  let changes = 0
  picker.on('selection-change', () => changes++)
  picker.startup()
  return { changes: () => changes }
}

const marker = (size: number) => ({
  type: 'corvaneSMS',
  style: 'corvaneSMSCircle',
  color: [200, 0, 0, 255],
  size,
})
const template = (name: string, KIND: string | null = name) => ({
  name,
  drawingTool: 'corvaneFeatureEditToolPoint',
  prototype: KIND === null ? null : { attributes: { KIND } },
})

function createLayer(name: string, kinds: string[], overrides: LayerDefinitionJSON = {}): FeatureLayer {
  const renderer = {
    type: 'uniqueValue',
    field1: 'KIND',
    uniqueValueInfos: kinds.map((value) => ({ value, label: `${value}s`, symbol: marker(8) })),
  }
  const templates = kinds.map((kind) => template(kind))
  const geometryType = 'corvaneGeometryPoint' as const
  return new FeatureLayer({
    layerDefinition: { name, geometryType, drawingInfo: { renderer }, templates, ...overrides } as never,
  })
}

const cells = () => [...picker!.domNode.querySelectorAll<HTMLElement>('.cell')]
const labels = () => cells().map(({ textContent }) => textContent!.trim())
const findCell = (label: string) => cells().find(({ textContent }) => textContent!.trim() === label)!
const headings = () =>
  [...picker!.domNode.querySelectorAll('.groupName')].map(({ textContent }) => textContent)
const selected = () =>
  [...picker!.domNode.querySelectorAll('.selectedItem')].map(({ textContent }) => textContent!.trim())

it.each<[Count, Count, number[], boolean, number | false, number]>([
  [2, 'auto', [7], false, 2, 4],
  ['auto', 3, [4, 2], true, 5, 3],
  ['auto', 3, [4, 2], false, 2, 3],
  [1, 'auto', [9, 9], true, 1, 3],
  [4, 5, [1], false, 4, 5],
  ['auto', 'auto', [7], false, false, 6],
])(
  'determines the layout for %s rows, %s columns, and %j items',
  (rows, columns, groups, isGrouped, ...expected) => {
    const counts = calculateLayout({ rows, columns }, groups, isGrouped, 6)
    expect([counts.rows, counts.columns]).toEqual(expected)
  },
)

it('lists the templates of layers and feature types, and selects them by mouse and keyboard', async () => {
  const types = [
    { id: 'bin', name: 'Bins', templates: [template('Small bin', 'bin'), template('Lost', null)] },
  ]
  const furniture = createLayer('Furniture', ['bench', 'bin'], { types })
  const signs = createLayer('Signs', ['stop'], { templates: [] })
  // The templates of these layers don't specify the class of a new feature.
  const lampTemplate = template('Lamp')
  lampTemplate.prototype!.attributes = { WATTS: 60, KIND: '' } as never
  const lamps = createLayer('Lamps', ['led', '<Null>'], { templates: [lampTemplate] })
  const trees = createLayer('Trees', ['oak'], { templates: [template('Old', ''), template('Young', '')] })
  const { changes } = open({ featureLayers: [furniture, signs, lamps, trees] })
  await expect.poll(headings).toEqual(['Furniture', 'Signs', 'Lamps', 'Trees'])
  expect(labels()).toEqual(['bench', 'bin', 'Small bin', 'stops', 'leds', '<Null>s', 'Old', 'Young'])
  const lampValues = picker!._getItemsFromLayer(lamps, 2).map((item) => item.template!.prototype!.attributes)
  expect(lampValues).toEqual([
    { WATTS: 60, KIND: 'led' },
    { WATTS: 60, KIND: null },
  ])

  findCell('Small bin').click()
  expect(picker!.getSelected()).toMatchObject({
    featureLayer: furniture,
    type: { id: 'bin' },
    symbolInfo: null,
  })
  findCell('stops').click()
  expect(picker!.getSelected()).toMatchObject({ template: null, type: null, symbolInfo: { value: 'stop' } })
  expect(selected()).toEqual(['stops'])
  findCell('stops').click()
  expect(picker!.getSelected()).toBeNull()
  expect(changes()).toBe(3)

  findCell('bench').focus()
  await userEvent.keyboard('{ArrowRight}{ArrowDown}{ArrowUp}{ArrowRight}{Enter}')
  expect(selected()).toEqual(['bin'])
  await userEvent.keyboard('sm ')
  expect(selected()).toEqual(['Small bin'])

  // The selected template stays selected even while the picker doesn't offer it.
  const getAllItems = picker!._getItemsFromLayer
  picker!._getItemsFromLayer = (featureLayer, position) =>
    getAllItems.call(picker, featureLayer, position).filter(({ label }) => label === 'bench')
  picker!.grouping = false
  picker!.update()
  expect(labels()).toEqual(['bench'])
  expect(selected()).toEqual([])
  expect(picker!.getSelected()!.template!.name).toBe('Small bin')
  picker!._getItemsFromLayer = getAllItems
  picker!.update()
  expect(selected()).toEqual(['Small bin'])
  expect(changes()).toBe(5)
  picker!.clearSelection()
  expect([picker!.getSelected(), selected(), changes()]).toEqual([null, [], 6])
})

it('skips layers that fail to load, and shows a message if there is nothing to offer', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const failing = new FeatureLayer(
    `${services}/switch/error:500/server/rest/services/PublicSpace/FeatureServer/1`,
  )
  const unresponsive = new FeatureLayer(
    `${services}/switch/never/server/rest/services/PublicSpace/FeatureServer/0`,
  )
  const slow = new FeatureLayer(
    `${services}/switch/late:200/server/rest/services/PublicSpace/FeatureServer/2`,
  )
  open({ featureLayers: [failing, unresponsive, slow], emptyMessage: 'Nothing' })
  expect(picker!.domNode.textContent).toContain('Loading')
  await expect.poll(labels).toEqual(['Street lamp'])
  picker!.featureLayers = []
  picker!.update()
  expect(picker!.domNode.textContent!.trim()).toBe('Nothing')
})

it.each([true, false])("uses the map service's symbols if its legend loads: %s", async (hasLegend) => {
  const { fetch } = window
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation(async (...request) => {
    const isFailing = /\/legend/.test(String(request[0])) && !hasLegend
    return isFailing ? new Response('', { status: 500 }) : fetch(...request)
  })
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  const operationalLayers = [
    { id: 'service', url: `${server}/PublicSpace/MapServer` },
    { id: 'lamps', url: `${server}/PublicSpace/FeatureServer/2`, mode: 2 },
    { id: 'greenery', url: `${server}/PublicSpace/FeatureServer/4`, mode: 2 },
    { id: 'signs', url: `${server}/PublicSpace/FeatureServer/0` },
  ]
  const response = await orluneUtils.createMap(
    { baseMap: { baseMapLayers: [] }, operationalLayers } as never,
    container,
  )
  map = response.map
  await waitForAllLayers(response)
  const featureLayers = ['lamps', 'greenery', 'signs'].map((id) => map!.getLayer(id) as FeatureLayer)
  open({ featureLayers })
  await expect.poll(labels).toContain('Lawn')
  expect(picker!.domNode.querySelectorAll('image').length > 5).toBe(hasLegend)
  if (!hasLegend) return
  // Text symbols have no preview, and each template has its own image.
  expect(findCell('Stop').querySelector('svg')).toBeNull()
  expect(findCell('Lawn').querySelector('image')!.getAttribute('href')).toMatch(/^data:image\/png/)
  expect(findCell('Lawn').querySelector('image')!.getAttribute('href')).not.toBe(
    findCell('Shrubs').querySelector('image')!.getAttribute('href'),
  )
  expect(fetchSpy.mock.calls.filter(([url]) => /\/legend/.test(String(url)))).toHaveLength(1)
})

it("previews the shape that the template's tool draws", () => {
  const fill = fromJson({ type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [0, 0, 255, 255] } as never)!
  const line = fromJson({ type: 'corvaneSLS', style: 'corvaneSLSSolid', color: [0, 0, 255, 255] } as never)!
  const draw = (symbol: typeof fill, drawingTool: string, options = {}) => {
    const size = { surfaceWidth: 16, surfaceHeight: 16 }
    const tool = { drawingTool: `corvaneFeatureEditTool${drawingTool}` }
    const item = new TemplatePickerItem({ label: 'A', symbol, template: tool, ...size, ...options })
    item.startup()
    return item._surface!
  }
  const circle = draw(fill, 'Circle')
  expect(circle.querySelector('circle')!.getAttribute('r')).toBe('10')
  expect(circle.querySelector('g')!.getAttribute('transform')).toContain(`scale(${(16 - 5) / 20})`)
  expect(draw(fill, 'Circle', { legendOverride: true }).querySelector('circle')).toBeNull()
  const pathOf = (surface: SVGSVGElement) => surface.querySelector('path')!.getAttribute('d')
  expect(pathOf(draw(line, 'Freehand'))).not.toBe(pathOf(draw(fill, 'Freehand')))
})
