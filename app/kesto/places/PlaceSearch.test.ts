import config from 'corvane/config'
import openWebMap from 'kesto/openWebMap.fixture'
import make from 'toolkit/make'
import { expect, inject, test, vi } from 'vitest'
import PlaceSearch, { type Geocoder } from './PlaceSearch'

/** As if the page had been reopened after signing out. */
vi.hoisted(() => history.replaceState({ next: { who: 'nobody' } }, ''))

test('the world geocoder keeps its settings from the portal', async () => {
  const url = `${inject('services')}/server/rest/services/World/GeocodeServer`
  config.defaults.geocodeService = url
  const map = await openWebMap('monuments')
  const domNode = make('div')
  document.body.append(domNode)
  const geocoder = { url, countryCode: 'US', zoomScale: 5000, singleLineFieldName: 'Other' } as Geocoder
  const finder = new PlaceSearch({ map, domNode, geocoders: [geocoder] })
  finder.startup()
  expect(finder.search.sources[0]).toMatchObject({
    countryCode: 'US',
    zoomScale: 5000,
    singleLineFieldName: 'SingleLine',
    name: 'Corvane World Geocoder',
  })
  // The search box shows the location that was found, because it may differ from the one that was typed.
  await finder.search.search('9 Unknown Road, Lincoln, Nebraska')
  expect(finder.search.inputNode.value).toBe('Lincoln, Nebraska, United States')
  finder.destroy()
  map.destroy()
})

test("a search from the page's URL isn't repeated after signing out", async () => {
  const originalUrl = location.href
  history.replaceState(null, '', '?find=Lincoln')
  const map = await openWebMap('monuments')
  const domNode = make('div')
  document.body.append(domNode)
  const finder = new PlaceSearch({ map, domNode, geocoders: [] })
  const loaded = new Promise((resolve) => finder.on('search-loaded', resolve))
  finder.startup()
  await loaded
  expect(finder.search.value).toBe('')
  finder.destroy()
  map.destroy()
  history.replaceState(null, '', originalUrl)
})
