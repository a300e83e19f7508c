import { afterEach, expect, inject, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Extent from '../geometry/Extent'
import type Layer from '../layers/layer'
import OpenStreetMapLayer from '../layers/OpenStreetMapLayer'
import OrluneDynamicMapServiceLayer from '../layers/OrluneDynamicMapServiceLayer'
import { webMercatorTiles } from '../layers/webMercatorTiles'
import CorvaneMap, { type MapOptions } from '../map'
import OverviewMap, { type OverviewMapOptions } from './OverviewMap'
import copyLayer from './overviewMap/copyLayer'

let map: CorvaneMap
let overview: OverviewMap
afterEach(() => {
  vi.restoreAllMocks()
  overview.destroy()
  map.destroy()
  map.container.remove()
})

const tiles = () => new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] })

async function open(
  options: OverviewMapOptions = {},
  mapOptions: MapOptions = {},
  baseLayer: Layer = tiles(),
) {
  const container = document.createElement('div')
  container.style.cssText = 'position: relative; width: 800px; height: 400px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [10, 50], zoom: 9, ...mapOptions })
  map.addLayer(baseLayer)
  overview = new OverviewMap({ map, width: 206, height: 206, visible: true, ...options })
  overview.startup()
  await vi.waitUntil(() => map.loaded)
}

const box = () => overview.domNode.querySelector<HTMLElement>('.ovwHighlight')!
const button = (name: string) => overview.domNode.querySelector<HTMLElement>(`.ovw${name}`)!
const isBoxVisible = () => box().checkVisibility()
const center = (target: CorvaneMap) => {
  const { x, y } = target.extent.getCenter()
  return [Math.round(x), Math.round(y)]
}

it("shows a wider view, with a box that marks the map's view and moves the map", async () => {
  await open()
  await expect.poll(isBoxVisible).toBe(true)
  const smallMap = overview.overviewMap!
  const resolution = smallMap.getResolution()
  expect(center(smallMap)).toEqual(center(map))
  expect(smallMap.extent.getWidth()).toBeGreaterThanOrEqual(2 * map.extent.getWidth())
  expect(box().offsetWidth * resolution).toBeCloseTo(map.extent.getWidth(), -3)

  const [x, y] = center(map) as [number, number]
  const { offsetLeft: left, offsetTop: top } = box()
  await userEvent.dragAndDrop(box(), smallMap.container, {
    // Relative to the inside of the border.
    sourcePosition: { x: 4, y: 4 },
    targetPosition: { x: left + 15, y: top + 5 },
    steps: 3,
  })
  const getShift = () => {
    const [nowX, nowY] = center(map) as [number, number]
    return [nowX - x, nowY - y].map((distance) => Math.round(distance / resolution))
  }
  await expect.poll(getShift).toEqual([10, 0])
  await expect.poll(() => center(smallMap)).toEqual(center(map))
  expect(smallMap.getResolution()).toBe(resolution)

  // After the box was moved and moved back, the overview still follows the map.
  box().focus()
  await userEvent.keyboard('{ArrowRight}{ArrowLeft}')
  await map.setExtent(new Extent(-10, 30, 40, 60, 4326))
  await expect.poll(() => center(smallMap)).toEqual(center(map))
  expect(smallMap.getResolution()).toBeGreaterThan(resolution)
})

it('collapses into its corner, and grows to the size of the map', async () => {
  await open({ attachTo: 'bottom-left', maximizeButton: true, visible: false })
  expect([overview.visible, isBoxVisible(), overview.overviewMap]).toEqual([false, false, null])
  await userEvent.click(button('Controller'))
  await expect.poll(isBoxVisible).toBe(true)
  expect(button('Maximizer').nextElementSibling).toBe(button('Controller'))
  await userEvent.click(button('Maximizer'))
  await expect.poll(() => overview.overviewMap!.width).toBeGreaterThan(780)
  // The enlarged overview still shows the surroundings, not the whole world with a tiny box.
  await expect.poll(() => Math.round(overview.overviewMap!.getResolution() / map.getResolution())).toBe(2)
  expect(center(overview.overviewMap!)).toEqual(center(map))
  await userEvent.click(button('Controller'))
  expect(button('Container').checkVisibility()).toBe(false)
  await map.zoomBy(-2)
  overview.show()
  expect(button('Container').offsetWidth).toBe(206)
  await expect.poll(() => center(overview.overviewMap!)).toEqual(center(map))
})

it("marks the map's view across the date line, but not if the box would be larger than the overview", async () => {
  await open({}, { center: [179.9, 0], zoom: 7 })
  await expect.poll(isBoxVisible).toBe(true)
  await map.panBy(0.5, 0)
  await expect.poll(() => Math.abs(box().offsetLeft + box().offsetWidth / 2 - 100)).toBeLessThan(2)
  overview.resize({ w: 26, h: 26 })
  await overview.overviewMap!.setLevel(9)
  expect(isBoxVisible()).toBe(false)
})

it('reports why it stays empty', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const otherLayer = Object.assign(tiles(), { spatialReference: { wkid: 4326 } })
  await open({ baseLayer: otherLayer })
  await vi.waitUntil(() => error.mock.calls.length)
  const emptyMap = new CorvaneMap(document.createElement('div'), { lods: webMercatorTiles().lods })
  emptyMap.loadNow()
  for (const options of [{}, { map: emptyMap }]) {
    const other = new OverviewMap(options)
    other.startup()
    other.show()
    other.destroy()
  }
  expect(error.mock.calls.flat()).toEqual([
    'corvane.controls.OverviewMap: The base layer has a different spatial reference from the main map.',
    "corvane.controls.OverviewMap: The 'map' parameter is missing.",
    'corvane.controls.OverviewMap: The main map has no layer to copy.',
  ])
  emptyMap.destroy()
})

it('copies a map service with the sublayers that the map shows', async () => {
  const url = `${inject('services')}/server/rest/services/World/MapServer`
  const base = new OrluneDynamicMapServiceLayer(url)
  base.setVisibleLayers([2])
  await open({}, {}, base)
  await expect.poll(isBoxVisible).toBe(true)
  expect(overview.baseLayer).toMatchObject({ url, visibleLayers: [2], imageFormat: 'png24' })
  expect(overview.baseLayer).not.toBe(base)
  const vector = Object.assign(tiles(), { declaredClass: 'corvane.layers.VectorTileLayer' })
  expect(copyLayer(vector)!.url).toBe(`${location.origin}/orlune/rest/services/World_Street_Map/MapServer`)
})
