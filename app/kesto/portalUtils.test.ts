import './testPage'
import { locale } from 'toolkit/i18n'
import { afterEach, beforeEach, expect, inject, test, vi } from 'vitest'
import type { PortalSelf, UserRecord } from './Portal'
import portalUtils from './portalUtils'

const portalUrl = `${inject('services')}/portal/`
const portal = portalUtils.getPortal(portalUrl)!

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))
afterEach(() => {
  vi.restoreAllMocks()
  locale.current = 'en'
})

const mockSelf = (self: PortalSelf) => vi.spyOn(portal, 'loadSelfInfo').mockResolvedValue(self)
const webMap = (id: string) => ({ id, type: 'Web Map', title: id, thumbnailUrl: '', getItemData: vi.fn() })

test("the default map is the portal's own, or else one with its title from the gallery", async () => {
  expect(await portalUtils.getDefaultWebMap(portalUrl)).toBe('light-base-map')
  mockSelf({ defaultBasemap: { title: 'Light' }, basemapGalleryGroupQuery: 'title:"Base Maps"' })
  expect(await portalUtils.getDefaultWebMap(portalUrl)).toBe('light-base-map')
})

test("without a default map, the portal's most viewed map is used", async () => {
  mockSelf({ basemapGalleryGroupQuery: 'title:"Base Maps"' })
  const search = vi.spyOn(portal, 'queryItems')
  const response = { total: 0, start: 1, num: 1, nextStart: -1 }
  search.mockResolvedValueOnce({ ...response, results: [webMap('popular')] })
  expect(await portalUtils.getDefaultWebMap(portalUrl)).toBe('popular')
  expect(search.mock.calls).toEqual([[expect.objectContaining({ sortField: 'numViews', sortOrder: 'desc' })]])
  search.mockResolvedValueOnce({ ...response, results: [] })
  await expect(portalUtils.getDefaultWebMap(portalUrl)).rejects.toThrow("Can't find most-num-views web map.")
})

test.each([
  ['metric', { units: 'metric' }, {}, 'en-us'],
  ['english', {}, { units: 'metric' }, 'en-us'],
  ['metric', null, { culture: 'de' }, 'en-us'],
  ['english', null, { culture: 'en-us' }, 'de'],
  ['english', null, null, 'en'],
])('units are %s for the user %j of the portal %j in %s', async (expected, user, self, language) => {
  locale.current = language
  vi.spyOn(portal, 'haveSignIn').mockReturnValue(!!user)
  vi.spyOn(portal, 'getUser').mockResolvedValue(user as UserRecord as never)
  if (self) mockSelf(self)
  else vi.spyOn(portal, 'loadSelfInfo').mockRejectedValue(new Error('No portal.'))
  expect(await portalUtils.getUnits(portalUrl)).toBe(expected)
})

test('a scene is created if the portal has none, and shared if the user is allowed to', async () => {
  const response = { total: 0, start: 1, num: 1, nextStart: -1, results: [] }
  vi.spyOn(portal, 'queryItems').mockResolvedValue(response)
  const user = {
    privileges: ['portal:user:shareToPublic'],
    addItem: vi.fn().mockResolvedValue({ success: true, id: 'scene' }),
    shareItem: vi.fn().mockRejectedValue(new Error('Not now.')),
  }
  vi.spyOn(portal, 'getUser').mockResolvedValue(user as never)
  expect(await portalUtils.getDefaultWebScene(portalUrl)).toBe('scene')
  expect(user.shareItem).toHaveBeenCalledWith({ everyone: true }, 'scene')
  expect(user.addItem.mock.calls[0]![0]).toMatchObject({ title: 'Default Web Scene', type: 'Web Scene' })
})
