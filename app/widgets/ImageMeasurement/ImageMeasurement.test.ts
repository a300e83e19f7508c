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
const ground = [{ id: 'ground', url: `${services}/Light/MapServer`, layerType: 'OrluneTiledMapServiceLayer' }]
const extent = {
  xmin: -10765000,
  ymin: 4984700,
  xmax: -10764600,
  ymax: 4985000,
  spatialReference: { wkid: 102100 },
}
const mapOf = (...operationalLayers: object[]) =>
  openWebMap({
    item: {
      title: 'Town',
      extent: [
        [-96.703, 40.812],
        [-96.7, 40.814],
      ],
    },
    itemData: {
      baseMap: { title: 'Light', baseMapLayers: ground },
      operationalLayers,
      initialState: { extent },
    },
  })
const pictures = layer('pictures', 'Aerial', 'AerialPictures')

const click = (map: CorvaneMap, ...places: number[][]) => {
  for (const [east, north] of places)
    map.onClick({ mapPoint: new Point(-10764800 + east!, 4984850 + north!, 102100) } as MapPointerEvent)
}

async function open(map: CorvaneMap, more: object = {}) {
  const ImageMeasurement = { layerTitle: 'Aerial', linearUnit: 'corvaneMeters', ...more }
  const widget = await openWidget<Widget>('ImageMeasurement', { map, config: { ImageMeasurement } })
  await expect.poll(() => widget.imageServiceMeasureWidget).toBeTruthy()
  const control = widget.imageServiceMeasureWidget!
  const press = (name: string) => widget.domNode.querySelector<HTMLElement>(`[aria-label="${name}"]`)!.click()
  return { widget, control, press }
}

const resultOf = (control: ImageServiceMeasure) => control.measureResultStringDiv!.textContent

it('measures between two clicks, converts the result to another unit, and restores the map when closed', async () => {
  const map = await mapOf(pictures)
  const { widget, control, press } = await open(map)
  const stands = () => [map.isPan, map.showInfoWindowOnClick, map.graphics.graphics.length]
  const before = stands()
  press('Distance and Angle')
  expect(stands().slice(0, 2)).toEqual([false, false])
  click(map, [0, 0], [132, 0])
  // The second click of a double click doesn't begin another line.
  await new Promise((resolve) => setTimeout(resolve))
  click(map, [132, 0])
  await expect.poll(() => resultOf(control)).toMatch(/^Distance: 100\.05 \(±0\.53\) MetersAzimuth Angle: 90/)
  control.measureToolbar!.setLinearUnit('corvaneFeet')
  await expect.poll(() => resultOf(control)).toMatch(/^Distance: 32\d\.\d+ \(±1\.74\) Feet/)

  // The checkbox turns on measuring in 3D.
  widget.domNode.querySelector<HTMLInputElement>('[type=checkbox]')!.click()
  expect(resultOf(control)).toBe('')
  await new Promise((resolve) => setTimeout(resolve, 500))
  click(map, [0, 0], [132, 0])
  await expect.poll(() => resultOf(control)).toContain('Elevation Angle')
  widget.onClose()
  expect([stands(), resultOf(control)]).toEqual([before, ''])
  expect(widget.domNode.querySelector('[aria-pressed=true]')).toBeNull()
})

it('shows an error with a way to try again, and ignores responses after it is deactivated', async () => {
  const map = await mapOf(pictures)
  const { control, press } = await open(map)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { layer: measured } = control
  const address = measured!.url
  const again = () => control.measureResultStringDiv!.querySelector('button')
  press('Point')
  for (const way of ['error:400', 'status:503', 'html', 'cut']) {
    measured!.url = address.replace('/server/', `/switch/${way}/server/`)
    if (way === 'error:400') click(map, [0, 0])
    else again()!.click()
    await expect.poll(() => resultOf(control)).toMatch(/^This could not be measured\. .+Try again$/)
  }
  measured!.url = address
  again()!.click()
  await expect.poll(() => resultOf(control)).toMatch(/^PointX : -10,764,800\.00Y : 4,984,850\.00$/)
  click(map, [5, 5])
  control.deactivate()
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(resultOf(control)).toBe('')
})

it('can show results in the pop-up, and removes the drawing when the pop-up closes', async () => {
  const map = await mapOf(pictures)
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
  const map = await mapOf(layer('heights', 'Aerial', 'Heights'))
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
  const map = await mapOf(pictures)
  const late = map.getLayer('pictures')!
  map.removeLayer(late)
  const { widget } = await open(map)
  expect(widget.domNode.textContent).toContain('no image layer that supports measurement')
  map.addLayer(late)
  await expect.poll(() => widget.domNode.querySelectorAll('[aria-pressed]').length).toBe(7)
  expect(widget.domNode.textContent).not.toContain('no image layer that supports measurement')
})

it('the settings page preserves what was saved', async () => {
  const map = await mapOf(layer('heights', 'Heights', 'Heights'), pictures, {
    ...pictures,
    id: 'b',
    title: 'B & <b>',
  })
  const stored = {
    ImageMeasurement: {
      layerTitle: 'B & <b>',
      layerId: 'b',
      layerUrl: pictures.url,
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
  async (layerTitle, layerId, shown) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const away = {
      ...pictures,
      id: 'away',
      title: 'Away',
      url: pictures.url.replace('/server/', '/switch/status:503/server/'),
    }
    const map = await mapOf(pictures, away)
    const stored = {
      ImageMeasurement: {
        layerTitle,
        layerId,
        layerUrl: away.url,
        displayMeasureResultInPopup: false,
        linearUnit: 'corvaneYards',
        angularUnit: 'corvaneDURadians',
        areaUnit: 'corvaneAres',
        displayOperations: ['corvaneMensurationPoint'],
      },
    }
    const page = await openSetting<Setting>('ImageMeasurement', { map, config: structuredClone(stored) })
    await expect.poll(() => page._hasSupportedLayer).toBe(true)
    await expect.poll(() => page.mapLayerSelect.selectedOptions[0]?.text).toBe(shown)
    expect(page.getConfig()).toEqual(stored)
    if (shown) return
    expect(page.domNode.textContent).toContain('Not on this map: Gone')
    page.domNode.querySelector<HTMLElement>('[data-attach-point=goneNode] button')!.click()
    expect(page.getConfig()).toMatchObject({
      ImageMeasurement: { layerTitle: 'Aerial', layerId: 'pictures' },
    })
  },
)

it('measures on the configured layer, even if its title has changed', async () => {
  const others = [{ ...pictures, title: 'Last year' }, layer('next', 'Aerial', 'Heights')]
  const { control } = await open(await mapOf(...others), { layerId: 'pictures', layerUrl: pictures.url })
  expect(control.layer!.id).toBe('pictures')
})
