import { expect, inject, test, vi } from 'vitest'
import serviceBrowserRuleUtils from './serviceBrowserRuleUtils'

const restUrl = `${inject('services')}/server/rest/services`
const planning = `${restUrl}/Planning/LandAndBuildings/MapServer`
const {
  getFeaturelayerServiceBrowserRule,
  getGpServiceBrowserRule,
  getImageServiceBrowserRule,
  getQueryableServiceBrowserRule,
} = serviceBrowserRuleUtils

test('walks from a service through its groups to its layers', async () => {
  const rule = getFeaturelayerServiceBrowserRule()
  const service = await rule.getItem(`${planning}//`)
  expect(service).toMatchObject({ name: 'LandAndBuildings', type: 'MapServer', url: planning })
  expect(rule.getIconImageName(service!, true)).toBe('mapserver_open.png')
  const { layers } = service!.definition as { layers: { id: number; name: string; parentLayerId: number }[] }

  const top = await rule.getSubItemUrls(planning)
  expect(top).toEqual(layers.filter((layer) => layer.parentLayerId < 0).map(({ id }) => `${planning}/${id}`))
  const items = await Promise.all(top.map((url) => rule.getItem(url)))
  const group = items.find((item) => item!.type === 'Group Layer')!
  expect(rule.getIconImageName(group, false)).toBe('group_layer1.png')
  const groupId = Number(group.url.split('/').at(-1))
  expect(await rule.getSubItemUrls(group.url)).toEqual(
    layers.filter((layer) => layer.parentLayerId === groupId).map(({ id }) => `${planning}/${id}`),
  )
  expect(await rule.getItem(restUrl)).toBeNull()
})

test('offers only layers with the requested types of geometry', async () => {
  const world = `${restUrl}/World/MapServer`
  const getIcons = async (types?: string[]) => {
    const rule = getFeaturelayerServiceBrowserRule(types, true)
    const items = await Promise.all([0, 1, 2].map((id) => rule.getItem(`${world}/${id}`)))
    return items.map((item) => item && rule.getIconImageName(item))
  }
  expect(await getIcons(['point', 'text'])).toEqual(['point_layer1.png', null, null])
  expect(await getIcons(['text'])).toEqual(['point_layer1.png', 'line_layer1.png', 'polygon_layer1.png'])
})

test('a combined rule passes each URL to the rule for its type of service', async () => {
  const rule = getQueryableServiceBrowserRule()
  expect(rule.serviceTypes).toEqual(['MapServer', 'FeatureServer', 'ImageServer'])
  rule._restInfoCache['http://x/A/ImageServer'] = { capabilities: 'Image' }
  rule._restInfoCache['http://x/B/ImageServer'] = { capabilities: 'Image,Catalog' }
  expect(await rule.getItem('http://x/A/ImageServer')).toBeNull()
  expect(await rule.getItem('http://x/B/ImageServer/')).toMatchObject({ name: 'B', type: 'ImageServer' })
  expect(await getImageServiceBrowserRule().getItem('http://x/A/ImageServer')).toMatchObject({ name: 'A' })
  expect(await rule.getItem('http://x/C')).toBeNull()
  expect(await rule.getSubItemUrls('http://x/C')).toEqual([])
})

test('tasks are listed by their display names', async () => {
  const rule = getGpServiceBrowserRule()
  Object.assign(rule._restInfoCache, {
    'http://x/GPServer': { tasks: ['Flood', 'Slope'] },
    'http://x/GPServer/Flood': { name: 'Flood', displayName: 'Find floods' },
    'http://x/GPServer/Slope': { name: 'Slope', displayName: '' },
  })
  const items = await Promise.all(
    (await rule.getSubItemUrls('http://x/GPServer')).map((url) => rule.getItem(url)),
  )
  expect(items.map((item) => [item!.name, item!.type])).toEqual([
    ['Find floods', 'GPTask'],
    ['Slope', 'GPTask'],
  ])
})

test('types of services are recognized in upper and lower case', async () => {
  const rule = getGpServiceBrowserRule()
  Object.assign(rule._restInfoCache, {
    'http://x/Terrain/GpServer': { tasks: ['Flood'] },
    'http://x/World/mapserver': { layers: [{ id: 4 }] },
  })
  expect(await rule.getItem('http://x/Terrain/GpServer')).toMatchObject({ name: 'Terrain', type: 'GPServer' })
  expect(await rule.getSubItemUrls('http://x/Terrain/GpServer')).toEqual(['http://x/Terrain/GpServer/Flood'])
  const layers = getFeaturelayerServiceBrowserRule()
  expect(await layers.getSubItemUrls('http://x/World/mapserver')).toEqual(['http://x/World/mapserver/4'])
})

test('failures are reported, and descriptions are only requested once', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const rule = getFeaturelayerServiceBrowserRule()
  const url = `${restUrl}/Nothing/MapServer`
  await expect(rule.getItem(url)).rejects.toMatchObject({
    errorCode: 'NETWORK_ERROR',
    error: expect.any(Error),
  })
  await expect(rule.getSubItemUrls(url)).rejects.toBeInstanceOf(Error)
  const fetchSpy = vi.spyOn(window, 'fetch')
  const light = `${restUrl}/Light/MapServer`
  expect(await rule.getRestInfo(`${light}/`)).toBe(await rule.getRestInfo(light))
  expect(fetchSpy).toHaveBeenCalledOnce()
})
