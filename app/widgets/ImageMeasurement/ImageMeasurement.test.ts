import type ImageServiceMeasure from 'corvane/controls/ImageServiceMeasure'
import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'
import type { MapPointerEvent } from 'corvane/map'
import type PopupBase from 'corvane/PopupBase'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterEach, expect, inject, it, vi } from 'vitest'
import openWidget, { openSetting } from '../openWidget.fixture'
import Setting from './setting/Setting'
import type Widget from './Widget'

afterEach(() => vi.restoreAllMocks())

const services = `${inject('services')}/server/rest/services`
const layer = (id: string, title: string, service: string) => ({
  id,
  title,
  url: `${services}/${service}/ImageServer`,
  layerType: 'OrluneImageServiceLayer',
})
const basemapLayers = [
  { id: 'ground', url: `${services}/Light/MapServer`, layerType: 'OrluneTiledMapServiceLayer' },
]
const extent = {
  xmin: -10765000,
  ymin: 4984700,
  xmax: -10764600,
  ymax: 4985000,
  spatialReference: { wkid: 102100 },
}
const openMap = (...operationalLayers: object[]) =>
  openWebMap({
    item: {
      title: 'Town',
      extent: [
        [-96.703, 40.812],
        [-96.7, 40.814],
      ],
    },
    itemData: {
      baseMap: { title: 'Light', baseMapLayers: basemapLayers },
      operationalLayers,
      initialState: { extent },
    },
  })
const aerial = layer('pictures', 'Aerial', 'AerialPictures')

const click = (map: CorvaneMap, ...offsets: number[][]) => {
  for (const [east, north] of offsets)
    map.onClick({ mapPoint: new Point(-10764800 + east!, 4984850 + north!, 102100) } as MapPointerEvent)
}

async function open(map: CorvaneMap, options: object = {}) {
  const ImageMeasurement = { layerTitle: 'Aerial', linearUnit: 'corvaneMeters', ...options }
  const widget = await openWidget<Widget>('ImageMeasurement', { map, config: { ImageMeasurement } })
  await expect.poll(() => widget.imageServiceMeasureWidget).toBeTruthy()
  const control = widget.imageServiceMeasureWidget!
  const press = (name: string) => widget.domNode.querySelector<HTMLElement>(`[aria-label="${name}"]`)!.click()
  return { widget, control, press }
}

const getResult = (control: ImageServiceMeasure) => control.measureResultStringDiv!.textContent

it('measures between two clicks, converts the result to another unit, and restores the map when closed', async () => {
  const map = await openMap(aerial)
  const { widget, control, press } = await open(map)
  const getState = () => [map.isPan, map.showInfoWindowOnClick, map.graphics.graphics.length]
  const before = getState()
  press('Distance and Angle')
  expect(getState().slice(0, 2)).toEqual([false, false])
  click(map, [0, 0], [132, 0])
  // The second click of a double click doesn't begin another line.
  await new Promise((resolve) => setTimeout(resolve))
  click(map, [132, 0])
  await expect.poll(() => getResult(control)).toMatch(/^Distance: 100\.05 \(±0\.53\) MetersAzimuth Angle: 90/)
  control.measureToolbar!.setLinearUnit('corvaneFeet')
  await expect.poll(() => getResult(control)).toMatch(/^Distance: 32\d\.\d+ \(±1\.74\) Feet/)

  // The checkbox turns on measuring in 3D.
  widget.domNode.querySelector<HTMLInputElement>('[type=checkbox]')!.click()
  expect(getResult(control)).toBe('')
  await new Promise((resolve) => setTimeout(resolve, 500))
  click(map, [0, 0], [132, 0])
  await expect.poll(() => getResult(control)).toContain('Elevation Angle')
  widget.onClose()
  expect([getState(), getResult(control)]).toEqual([before, ''])
  expect(widget.domNode.querySelector('[aria-pressed=true]')).toBeNull()
})

it('shows an error with a way to try again, and ignores responses after it is deactivated', async () => {
  const map = await openMap(aerial)
  const { control, press } = await open(map)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { layer: measured } = control
  const url = measured!.url
  const getRetryButton = () => control.measureResultStringDiv!.querySelector('button')
  press('Point')
  for (const failure of ['error:400', 'status:503', 'html', 'cut']) {
    measured!.url = url.replace('/server/', `/switch/${failure}/server/`)
    if (failure === 'error:400') click(map, [0, 0])
    else getRetryButton()!.click()
    await expect.poll(() => getResult(control)).toMatch(/^This could not be measured\. .+Try again$/)
  }
  measured!.url = url
  getRetryButton()!.click()
  await expect.poll(() => getResult(control)).toMatch(/^PointX : -10,764,800\.00Y : 4,984,850\.00$/)
  click(map, [5, 5])
  control.deactivate()
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(getResult(control)).toBe('')
})

it('can show results in the pop-up, and removes the drawing when the pop-up closes', async () => {
  const map = await openMap(aerial)
  const displayOperations = ['corvaneMensurationCentroid', 'corvaneMensurationPoint3D']
  const { control, press, widget } = await open(map, { displayMeasureResultInPopup: true, displayOperations })
  expect(control._supportedMeasureOperations).toEqual(['CENTROID', 'POINT'])
  expect(widget.domNode.querySelector('.measureResultContainer')).toBeNull()
  const popup = map.infoWindow as PopupBase
  popup.setFeatures([new Graphic(), new Graphic()])
  press('Point')
  click(map, [0, 0])
  await expect.poll(() => map.infoWindow.domNode.textContent).toContain('X : -10,764,800.00')
  expect(popup.count).toBe(0)
  expect(map.graphics.graphics).toHaveLength(1)
  map.infoWindow.hide()
  expect(map.graphics.graphics).toHaveLength(0)
  widget.domNode.querySelector<HTMLInputElement>('[type=checkbox]')!.click()
  click(map, [0, 0])
  await expect.poll(() => map.infoWindow.domNode.textContent).toMatch(/Z : \d{3}\.\d\d/)
})

it('shows a message if no layer supports measurement', async () => {
  const map = await openMap(layer('heights', 'Aerial', 'Heights'))
  const { widget, control } = await open(map, { layerTitle: 'Another' })
  expect(widget.domNode.textContent).toContain('no image layer that supports measurement')
  control.deactivate()
  const stored = {
    ImageMeasurement: { layerTitle: 'Aerial', displayOperations: ['corvaneMensurationPoint'] },
    own: 1,
  }
  const page = await openSetting<Setting>('ImageMeasurement', { map, config: structuredClone(stored) })
  await expect.poll(() => page.domNode.textContent).toContain('None of the layers support mensuration')
  expect(page.getConfig()).toEqual(stored)
})

it('measures on a layer that is added to the map later', async () => {
  const map = await openMap(aerial)
  const removedLayer = map.getLayer('pictures')!
  map.removeLayer(removedLayer)
  const { widget } = await open(map)
  expect(widget.domNode.textContent).toContain('no image layer that supports measurement')
  map.addLayer(removedLayer)
  await expect.poll(() => widget.domNode.querySelectorAll('[aria-pressed]').length).toBe(7)
  expect(widget.domNode.textContent).not.toContain('no image layer that supports measurement')
})

it('the settings page preserves what was saved', async () => {
  const map = await openMap(layer('heights', 'Heights', 'Heights'), aerial, {
    ...aerial,
    id: 'b',
    title: 'B & <b>',
  })
  const stored = {
    ImageMeasurement: {
      layerTitle: 'B & <b>',
      layerId: 'b',
      layerUrl: aerial.url,
      displayMeasureResultInPopup: true,
      linearUnit: 'corvaneYards',
      angularUnit: 'corvaneDURadians',
      areaUnit: 'corvaneAres',
      displayOperations: ['corvaneMensurationPoint', 'corvaneMensurationCentroid3D'],
    },
  }
  const page = await openSetting<Setting>('ImageMeasurement', { map, config: structuredClone(stored) })
  expect(page).toBeInstanceOf(Setting)
  expect(page.getConfig()).toEqual(stored)
  await expect.poll(() => page._hasSupportedLayer).toBe(true)
  await expect.poll(() => page.mapLayerSelect.value).toBe('B & <b>')
  expect(page.getConfig()).toEqual(stored)
  expect([...page.mapLayerSelect.options].map(({ text }) => text)).toEqual(['Aerial', 'B & <b>'])
  page.setConfig({})
  await expect
    .poll(() => (page.getConfig() as typeof stored).ImageMeasurement.displayOperations?.length)
    .toBe(11)
})

it.each([
  ['Away', 'away', 'Away'],
  ['Gone', 'gone', ''],
])(
  'the settings page keeps the layer "%s" and its operations, although it isn’t available',
  async (layerTitle, layerId, selectedTitle) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const unavailable = {
      ...aerial,
      id: 'away',
      title: 'Away',
      url: aerial.url.replace('/server/', '/switch/status:503/server/'),
    }
    const map = await openMap(aerial, unavailable)
    const stored = {
      ImageMeasurement: {
        layerTitle,
        layerId,
        layerUrl: unavailable.url,
        displayMeasureResultInPopup: false,
        linearUnit: 'corvaneYards',
        angularUnit: 'corvaneDURadians',
        areaUnit: 'corvaneAres',
        displayOperations: ['corvaneMensurationPoint'],
      },
    }
    const page = await openSetting<Setting>('ImageMeasurement', { map, config: structuredClone(stored) })
    await expect.poll(() => page._hasSupportedLayer).toBe(true)
    await expect.poll(() => page.mapLayerSelect.selectedOptions[0]?.text).toBe(selectedTitle)
    expect(page.getConfig()).toEqual(stored)
    if (selectedTitle) return
    expect(page.domNode.textContent).toContain('Not on this map: Gone')
    page.domNode.querySelector<HTMLElement>('[data-attach-point=missingLayersNode] button')!.click()
    expect(page.getConfig()).toMatchObject({
      ImageMeasurement: { layerTitle: 'Aerial', layerId: 'pictures' },
    })
  },
)

it('measures on the configured layer, even if its title has changed', async () => {
  const layers = [{ ...aerial, title: 'Last year' }, layer('next', 'Aerial', 'Heights')]
  const { control } = await open(await openMap(...layers), { layerId: 'pictures', layerUrl: aerial.url })
  expect(control.layer!.id).toBe('pictures')
})
