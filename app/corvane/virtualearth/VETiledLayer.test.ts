import { expect, inject, it } from 'vitest'
import config from '../config'
import whenLoaded from '../layers/whenLoaded'
import VETiledLayer from './VETiledLayer'

config.defaults.bingMapsHost = new URL(inject('services')).host
const options = { bingMapsKey: 'a key', mapStyle: VETiledLayer.MAP_STYLE_ROAD }

it('the layer requests its tile URLs once, and distributes tiles over several servers', async () => {
  const layer = await whenLoaded(new VETiledLayer(options))
  const url = layer.getTileUrl(3, 3, 5)
  expect(url).toMatch(/\/road\/t3\/123\?mkt=en-US&key=a%20key$/)
  expect(
    [layer.getTileUrl(1, 0, 1), layer.getTileUrl(1, 1, 1)].map((url) => url.split('/').slice(-2)[1]![0]),
  ).toEqual(['1', '3'])
  expect(layer._printSource(true)).toMatchObject({
    url: expect.stringMatching(/\/road\/t0\/\{quadkey\}\?mkt=en-US&key=a%20key$/),
    isRarelySupported: true,
  })
  expect((await fetch(url)).headers.get('content-type')).toBe('image/png')
  await expect(layer.getAttributionData()).resolves.toEqual({ contributors: [expect.any(Object)] })

  const { resourceInfo } = layer
  const copy = new VETiledLayer({ ...options, resourceInfo: resourceInfo! })
  await whenLoaded(copy)
  expect(copy.getTileUrl(3, 3, 5)).toBe(url)

  const changed = new Promise((resolve) => layer.once('map-style-change', resolve))
  layer.setMapStyle(VETiledLayer.MAP_STYLE_AERIAL)
  await changed
  expect(layer.getTileUrl(3, 3, 5)).toContain('/aerial/')
  const failed = new Promise((resolve) => layer.once('error', resolve))
  layer.setMapStyle('nowhere')
  expect(await failed).toMatchObject({ error: { code: 404, message: 'Not Found' } })
  expect(layer.getTileUrl(3, 3, 5)).toContain('/aerial/')
})

it('the layer requires a key, and reports if the server rejects it', async () => {
  expect(() => new VETiledLayer({ mapStyle: 'road' })).toThrow('BingMapsKey must be provided.')
  const refusal = {
    statusCode: 401,
    statusDescription: 'Unauthorized',
    errorDetails: ['No such key.'],
    authenticationResultCode: 'InvalidCredentials',
  }
  await expect(whenLoaded(new VETiledLayer({ ...options, resourceInfo: refusal }))).rejects.toMatchObject({
    code: 401,
    message: 'Unauthorized',
    details: ['No such key.'],
    authenticationResultCode: 'InvalidCredentials',
  })
})
