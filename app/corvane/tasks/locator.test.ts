import { afterEach, expect, inject, it, vi } from 'vitest'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import Point from '../geometry/Point'
import { setRequestPreCallback } from '../request'
import Locator, { type AddressFields, type AddressParameters } from './locator'

const service = `${inject('services')}/server/rest/services/World/GeocodeServer`
afterEach(() => setRequestPreCallback(null))

/** Records the URL and parameters of the last request. */
function recordRequest() {
  const request = { url: '', content: {} as Record<string, unknown> }
  setRequestPreCallback((options) => {
    Object.assign(request, { url: options.url, content: options.content })
    return options
  })
  return request
}

it('returns locations, suggestions, and addresses with a promise, a callback, and an event', async () => {
  const locator = new Locator(`${service}/?outFields=City`)
  const events: unknown[] = []
  for (const name of ['suggest-locations', 'address-to-locations', 'location-to-address'])
    locator.on(`${name}-complete`, (event) => events.push(Object.keys(event)[0]))
  const [suggestion] = await locator.suggestLocations({ text: 'pari', maxSuggestions: 3 })
  locator.setOutSpatialReference({ wkid: 102100 })
  const callback = vi.fn()
  const { text, magicKey } = suggestion!
  const candidates = await locator.addressToLocations(
    { address: { SingleLine: text }, magicKey, outFields: ['*'] },
    callback,
  )
  expect(callback).toHaveBeenCalledWith(candidates)
  const [paris] = candidates
  expect(paris!.attributes).toMatchObject({ City: 'Paris' })
  expect(paris!.location.spatialReference.isWebMercator()).toBe(true)
  expect(paris!.location.getLatitude()).toBeCloseTo(48.85, 1)
  const nearestAddress = await locator.locationToAddress(paris!.location, 100_000)
  expect([nearestAddress.score, (nearestAddress.address as Record<string, string>)['City']]).toEqual([
    100,
    expect.any(String),
  ])
  expect(events).toEqual(['suggestions', 'addresses', 'address'])

  const batch = await locator.addressesToLocations({
    addresses: [{ OBJECTID: 1, SingleLine: 'Vienna, Austria' }],
  })
  expect(batch[0]!.location.getLongitude()).toBeCloseTo(16.4, 0)
})

const toText = (geometry: Geometry) => JSON.stringify(geometry.toJson())

it('sends only the parameters that are set, with normalized locations', async () => {
  const request = recordRequest()
  const locator = new Locator(`${service}?sourceCountry=FR`)
  const extent = new Extent(350, 40, 370, 50, 4326)
  const parisAddress = { SingleLine: 'Paris' }
  const cases: [AddressParameters | AddressFields, object][] = [
    [{ address: parisAddress, outFields: [], distance: 0, maxLocations: 0, forStorage: false }, {}],
    [parisAddress, {}],
    [
      {
        address: parisAddress,
        outFields: ['City', 'Region'],
        categories: ['City', 'POI'],
        searchExtent: extent,
      },
      {
        outFields: 'City,Region',
        category: 'City,POI',
        searchExtent: toText(extent.offset(-360, 0)),
      },
    ],
    [
      { address: parisAddress, location: new Point(190, 10), distance: 50, magicKey: 'x', countryCode: 'FR' },
      { location: toText(new Point(-170, 10)), distance: 50, magicKey: 'x', countryCode: 'FR' },
    ],
  ]
  for (const [parameters, expected] of cases) {
    await locator.addressToLocations(parameters as AddressFields).catch(() => undefined)
    expect(request.content).toEqual({ sourceCountry: 'FR', f: 'json', SingleLine: 'Paris', ...expected })
  }
  expect(request.url).toBe(`${service}/findAddressCandidates`)
})

it('reports errors and unreadable responses with a promise, a callback, and an event', async () => {
  for (const fault of ['error:500', 'html']) {
    const locator = new Locator(service.replace('/server/', `/switch/${fault}/server/`))
    const [event, errback] = [vi.fn(), vi.fn()]
    locator.on('error', event)
    await expect(locator.locationToAddress(new Point(0, 0), 100, null, errback)).rejects.toThrow()
    await expect(locator.suggestLocations({ text: 'a' })).rejects.toThrow()
    expect([event.mock.calls.length, errback.mock.calls.length]).toEqual([2, 1])
  }
})
