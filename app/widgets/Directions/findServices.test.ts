import config from 'corvane/config'
import type { PortalSelf } from 'kesto/Portal'
import portalUtils from 'kesto/portalUtils'
import { afterEach, expect, it, vi } from 'vitest'
import findServices from './findServices'

const self = {
  helperServices: {
    route: { url: 'portal/route' },
    geocode: [{ url: 'portal/places' }, { url: 'portal/others' }],
    routingUtilities: { url: 'portal/modes' },
  },
}
const geocoderOptions = { geocoders: [{ url: 'own/places' }] }
const portalServices = { route: 'portal/route', geocoder: 'portal/places', travelModes: 'portal/modes' }

afterEach(() => {
  vi.restoreAllMocks()
  config.defaults.geocodeService = ''
})

it.each([
  [{}, self, portalServices],
  [{ geocoderOptions: { geocoders: [{ url: '', placeholder: 'Where' }] } }, self, portalServices],
  // The portal's travel modes don't apply to another route service.
  [{ routeTaskUrl: 'own/route' }, self, { route: 'own/route', geocoder: 'portal/places' }],
  [
    { geocoderOptions, travelModesUrl: 'own/modes' },
    self,
    { route: 'portal/route', geocoder: 'own/places', travelModes: 'own/modes' },
  ],
  [{}, {}, { geocoder: 'page/places' }],
  [{}, null, { geocoder: 'page/places' }],
  [{ geocoderOptions }, null, { geocoder: 'own/places' }],
])(
  'the configuration %o and the portal’s description %o result in the services %o',
  async (configured, description, expected) => {
    config.defaults.geocodeService = 'page/places'
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const spy = vi.spyOn(portalUtils, 'getPortalSelfInfo')
    if (description) spy.mockResolvedValue(description as PortalSelf)
    else spy.mockRejectedValue(new Error('No portal today'))
    expect(await findServices(configured, 'portal')).toEqual(expected)
  },
)

it('doesn’t send a request to the portal if everything is configured', async () => {
  const spy = vi.spyOn(portalUtils, 'getPortalSelfInfo')
  const services = await findServices({ routeTaskUrl: 'own/route', geocoderOptions }, 'portal')
  expect([services, spy.mock.calls]).toEqual([{ route: 'own/route', geocoder: 'own/places' }, []])
})
