import Extent from 'corvane/geometry/Extent'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import freshPage from '../testPage'
import ExtentChooser, { type ExtentChooserOptions } from './ExtentChooser'

const portalUrl = `${inject('services')}/portal`
let layout: HTMLElement

beforeEach(() => {
  layout = freshPage({ width: 500, height: 300 })
})

function open(options: ExtentChooserOptions) {
  const node = document.createElement('div')
  layout.append(node)
  const chooser = new ExtentChooser({ portalUrl, ...options }, node)
  const events: string[] = []
  const extents: Extent[] = []
  chooser.on('extent-change', (extent) => {
    events.push('extent-change')
    extents.push(extent)
  })
  const loaded = new Promise((resolve) => chooser.on('map-load', resolve))
  chooser.on('map-load', () => events.push('map-load'))
  const isWaiting = () => chooser.shelter.domNode.offsetHeight > 0
  return { chooser, events, extents, loaded, isWaiting }
}

test('shows the web map at the initial extent, and reports new extents', async () => {
  const json = { xmin: 0, ymin: 6e6, xmax: 5e5, ymax: 6.3e6, spatialReference: { wkid: 102100 } }
  const { chooser, events, extents, loaded, isWaiting } = open({ itemId: 'world-cities', initExtent: json })
  expect(isWaiting()).toBe(true)
  expect(chooser.getExtent()).toBeUndefined()
  await expect(chooser.setExtent(new Extent(json))).rejects.toBe('map is null.')

  expect(await loaded).toBe(chooser.map)
  expect(events.slice(0, 2)).toEqual(['extent-change', 'map-load'])
  expect(extents[0]!.toJson()).toMatchObject(json)
  expect(isWaiting()).toBe(false)
  expect(chooser.getExtent()!.contains(new Extent(json).getCenter())).toBe(true)

  const newExtent = new Extent(-1e6, 4e6, -5e5, 4.3e6, 102100)
  await chooser.setExtent(newExtent)
  expect(extents.at(-1)!.contains(newExtent.getCenter())).toBe(true)
  await chooser.restoreToDefaultWebMapExtent()
  expect(chooser.getExtent()!.getWidth()).toBeGreaterThan(1e7)
  chooser.destroy()
  expect(chooser.map!.destroyed).toBe(true)
})

test('an error message appears if the web map fails to load', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const { chooser, isWaiting } = open({ itemId: 'nothing' })
  const message = await vi.waitUntil(() => chooser.domNode.querySelector('[role=alert]'))
  expect(message.textContent).toMatch(/^The map can't be shown: .+/)
  expect(isWaiting()).toBe(false)
})

test('without an item ID, the loading indicator stays', async () => {
  const { events, isWaiting } = open({})
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect([isWaiting(), events]).toEqual([true, []])
})
