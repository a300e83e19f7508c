import config from 'corvane/config'
import findRouteLayer from 'kesto/findRouteLayer'
import portalUtils from 'kesto/portalUtils'
import { locale } from 'toolkit/i18n'
import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import { openSetting } from '../../openWidget.fixture'
import type { DirectionsConfig } from '../DirectionsConfig'
import texts from './nls/strings.json'
import type Setting from './Setting'

const server = `${inject('services')}/server/rest/services`
const route = `${server}/Transportation/Route/NAServer/Route_World`
const geocoder = `${server}/World/GeocodeServer`
const stored: DirectionsConfig = {
  other: 1,
  routeTaskUrl: route,
  travelModesUrl: '',
  trafficLayerUrl: `${server}/Planning/LandAndBuildings/MapServer`,
  routeOptions: {
    directionsLanguage: 'de',
    directionsLengthUnits: 'corvaneYards',
    directionsOutputType: 'standard',
    impedanceAttribute: 'Minutes',
  },
  geocoderOptions: {
    autoComplete: false,
    maxLocations: 3,
    minCharacters: 2,
    searchDelay: 50,
    orluneGeocoder: false,
    geocoders: [{ url: geocoder, placeholder: '' }],
  } as DirectionsConfig['geocoderOptions'],
}

const whenValid = ({ routeUrl, locatorUrl }: Setting) =>
  vi.waitUntil(() => [routeUrl, locatorUrl].every((box) => box.getStatus() === 'valid'))

beforeEach(() => {
  config.defaults.routeService = route
})
afterEach(() => {
  config.defaults.routeService = ''
  vi.restoreAllMocks()
})

it('restores what it saved, without slashes at the end of URLs', async () => {
  const page = await openSetting<Setting>('Directions', { config: structuredClone(stored) })
  await whenValid(page)
  await vi.waitUntil(() => page.trafficLayerUrl.getStatus() === 'valid')
  expect(page.getConfig()).toEqual(stored)
  page.routeUrl.value = `${route}//`
  await whenValid(page)
  expect(page.getConfig()).toEqual(stored)
})

it('shows the portal’s services, or the defaults if the portal doesn’t respond, but doesn’t store them', async () => {
  const page = await openSetting<Setting>('Directions')
  await whenValid(page)
  expect([page.routeUrl.value, page.locatorUrl.value]).toEqual([route, geocoder])
  expect([page.placeholder.value, page.directionsLanguage.value]).toEqual([
    'Find address or place',
    locale.current,
  ])
  const defaults = {
    travelModesUrl: '',
    trafficLayerUrl: '',
    geocoderOptions: {
      autoComplete: true,
      maxLocations: 6,
      minCharacters: 1,
      searchDelay: 100,
      orluneGeocoder: false,
    },
    routeOptions: { directionsOutputType: 'complete', impedanceAttribute: '' },
  }
  expect(page.directionsLengthUnits.value).toBe('corvaneKilometers')
  expect(page.getConfig()).toEqual(defaults)
  expect(page.travelModesUrl.placeHolder).toMatch(/^Examples : .*GPServer$/)
  page.placeholder.value = 'Where to?'
  expect(page.getConfig()).toMatchObject({ geocoderOptions: { geocoders: [{ placeholder: 'Where to?' }] } })

  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(portalUtils, 'getPortalSelfInfo').mockRejectedValue(new Error('No portal today'))
  const offlinePage = await openSetting<Setting>('Directions')
  await vi.waitUntil(() => offlinePage.routeUrl.value === route)
  expect(offlinePage.getConfig()).toEqual(defaults)
})

it.each([
  ['routeUrl', `${server}/Transportation/Route/NAServer`],
  ['routeUrl', ''],
  ['locatorUrl', route],
  ['trafficLayerUrl', route],
  ['travelModesUrl', `${server}/Nowhere/GPServer`],
] as const)(
  'doesn’t accept the %s "%s", either while it is being checked or afterward',
  async (name, url) => {
    const page = await openSetting<Setting>('Directions', { config: structuredClone(stored) })
    await whenValid(page)
    await vi.waitUntil(() => page.trafficLayerUrl.getStatus() === 'valid')
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    page[name].value = url
    const getDialogText = () =>
      [...document.querySelectorAll('[role*="dialog"]')].map((node) => node.textContent).join()
    expect(page.getConfig()).toBe(false)
    await vi.waitUntil(() => page[name].getStatus() === 'invalid')
    expect(page.getConfig()).toBe(false)
    expect(getDialogText()).toContain('Please set parameters correctly !')
    expect(getDialogText()).toContain(texts[name])
    for (const node of document.querySelectorAll('.kesto-overlay')) node.remove()
  },
)

it('finds the route layer of a service', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const service = `${server}/Transportation/Route/NAServer`
  expect(await findRouteLayer(service)).toBe(route)
  expect(await findRouteLayer(`${service}/`)).toBe(route)
  expect(await findRouteLayer('nowhere/Route_World')).toBe('nowhere/Route_World')
  expect(await findRouteLayer(`${server}/Nowhere/NAServer`)).toBe(route)
})
