import { webMercatorTiles } from 'corvane/layers/webMercatorTiles'
import CorvaneMap from 'corvane/map'
import freshPage, { makeMapElement } from 'kesto/testPage'
import { expect, test } from 'vitest'
import openWidget from '../openWidget.fixture'

test('the button works while the map is still moving, and is marked as home only if the map stays there', async () => {
  const container = makeMapElement()
  freshPage().append(container)
  const map = new CorvaneMap(container, { center: [10, 50], zoom: 5, lods: webMercatorTiles(0, 18).lods })
  map.loadNow()
  const widget = await openWidget('HomeButton', { map })
  const home = widget.domNode.querySelector('button')!
  const isHome = () => widget.domNode.classList.contains('inHome')

  void map.zoomBy(3)
  home.click()
  await expect.poll(isHome).toBe(true)
  expect(map.getLevel()).toBe(5)

  await map.zoomBy(3)
  expect(isHome()).toBe(false)
  home.click()
  await map.setLevel(4)
  await expect.poll(() => home.classList.contains('loading')).toBe(false)
  expect([map.getLevel(), isHome()]).toEqual([4, false])
})
