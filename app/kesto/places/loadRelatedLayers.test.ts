import { expect, inject, test, vi } from 'vitest'
import loadRelatedLayers from './loadRelatedLayers'

test('related layers are requested with the same URL parameters as their layer', async () => {
  const service = `${inject('services')}/server/rest/services/Districts/MapServer/`
  const fetchSpy = vi.spyOn(window, 'fetch')
  const { baseURL, related } = await loadRelatedLayers(`${service}0?key=a/b`, new AbortController().signal)
  expect([baseURL, ...related.map(({ layerId }) => layerId)]).toEqual([service, 1, 2, 3])
  const keys = fetchSpy.mock.calls.map(([url]) => new URL(`${url}`).searchParams.get('key'))
  expect(keys).toEqual(['a/b', 'a/b', 'a/b', 'a/b'])
})
