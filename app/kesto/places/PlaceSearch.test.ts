import config from 'corvane/config'
import openWebMap from 'kesto/openWebMap.fixture'
import make from 'toolkit/make'
import { expect, inject, test } from 'vitest'
import PlaceSearch, { type Geocoder } from './PlaceSearch'

test("the world's geocoder keeps what the portal says of it", async () => {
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
  // What was found stands in the box: it may be another place than the one that was typed.
  await finder.search.search('9 Unknown Road, Lincoln, Nebraska')
  expect(finder.search.inputNode.value).toBe('Lincoln, Nebraska, United States')
  finder.destroy()
  map.destroy()
})
