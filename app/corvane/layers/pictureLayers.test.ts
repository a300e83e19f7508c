import { afterEach, expect, inject, it } from 'vitest'
import type Extent from '../geometry/Extent'
import { worldParts } from '../geometry/worlds'
import IdentityManager from '../IdentityManager'
import CorvaneMap, { type MapOptions } from '../map'
import SpatialReference from '../SpatialReference'
import DynamicMapServiceLayer from './DynamicMapServiceLayer'
import { fetchPicture, loadPicture } from './pictures'
import { webMercatorTiles, webMercatorWorld } from './webMercatorTiles'

type Asked = { extent: Extent; width: number; answer(color: string | null): void }

/** A layer whose images arrive when the test calls `answer`. */
class AskedPictures extends DynamicMapServiceLayer {
  readonly declaredClass = 'test.TestLayer'
  asked: Asked[] = []

  constructor() {
    super(null)
    this.spatialReference = new SpatialReference(102100)
    this.initialExtent = webMercatorWorld()
    this.tileInfo = webMercatorTiles(0, 12)
    this.finishLoad()
  }

  getImageUrl(
    extent: Extent,
    width: number,
    height: number,
    callback: (address: string | null) => void,
  ): void {
    const answer = (color: string | null) => {
      const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${color}"/></svg>`
      callback(color && `data:image/svg+xml,${encodeURIComponent(svg)}`)
    }
    this.asked.push({ extent, width, answer })
  }
}

let map: CorvaneMap
afterEach(() => {
  map.destroy()
  map.container.remove()
})

function makeMap(options: MapOptions = {}): AskedPictures {
  const box = document.createElement('div')
  box.style.cssText = 'width: 400px; height: 300px'
  document.body.append(box)
  map = new CorvaneMap(box, { center: [0, 0], zoom: 3, ...options })
  const layer = new AskedPictures()
  map.addLayer(layer)
  return layer
}

/** The color at the center of the layer. */
function shown(layer: AskedPictures): string | undefined {
  const canvas = layer.getNode()?.querySelector('canvas')
  const pixel = canvas?.getContext('2d')?.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data
  return pixel?.[3] ? { '255,0,0': 'red', '0,0,255': 'blue' }[pixel.slice(0, 3).join()] : undefined
}

it('the map shows the image of the current view, never a late one of an earlier view', async () => {
  const layer = makeMap()
  await expect.poll(() => layer.asked.length).toBe(1)
  await map.setLevel(4)
  await expect.poll(() => layer.asked.length).toBe(2)
  const [early, late] = layer.asked as [Asked, Asked]
  expect(late.extent.getWidth()).toBeCloseTo(map.extent.getWidth(), 0)
  late.answer('blue')
  await expect.poll(() => shown(layer)).toBe('blue')
  early.answer('red')
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(shown(layer)).toBe('blue')

  const ended: string[] = []
  map.on('update-start', () => ended.push('start'))
  map.on('update-end', () => ended.push('end'))
  layer.refresh()
  await expect.poll(() => layer.asked.length).toBe(3)
  expect(shown(layer)).toBe('blue')
  layer.asked[2]!.answer('red')
  await expect.poll(() => shown(layer)).toBe('red')
  expect(ended).toEqual(['start', 'end'])
})

it('no images are requested while the layer is hidden or out of scale', async () => {
  const layer = makeMap()
  await expect.poll(() => layer.asked.length).toBe(1)
  layer.hide()
  await map.setLevel(4)
  layer.setMinScale(map.getScale() / 4)
  layer.show()
  expect(layer.suspended).toBe(true)
  await map.setLevel(5)
  expect(layer.asked).toHaveLength(1)
  await map.setLevel(7)
  expect(layer.suspended).toBe(false)
  await expect.poll(() => layer.asked.length).toBe(2)
})

it('a failed image is reported, and the map still works', async () => {
  const layer = makeMap()
  const errors: Error[] = []
  layer.on('error', ({ error }) => errors.push(error))
  await expect.poll(() => layer.asked.length).toBe(1)
  const ended = new Promise<Error | undefined>((resolve) =>
    layer.on('update-end', (end) => resolve(end.error)),
  )
  // Return a web page instead of an image.
  layer.getImageUrl = (_extent, _width, _height, callback) => callback('data:text/html,nothing')
  layer.refresh()
  expect(await ended).toBeInstanceOf(Error)
  expect(errors).toHaveLength(1)
  await map.setLevel(4)
  expect(map.getLevel()).toBe(4)
})

it('each copy of the world in the view is requested in its own coordinates', async () => {
  const layer = makeMap({ center: [180, 0], zoom: 2 })
  await expect.poll(() => layer.asked.length).toBe(2)
  const [west, east] = layer.asked as [Asked, Asked]
  const edge = 20037508.34
  expect(west.extent.xmax).toBeCloseTo(edge, 0)
  expect(east.extent.xmin).toBeCloseTo(-edge, 0)
  expect(west.width + east.width).toBe(400)
})

it('a view is split at the edges of the world', () => {
  expect(worldParts(-10, 10, 360)).toEqual([{ xmin: -10, xmax: 10, offset: 0 }])
  expect(worldParts(-200, 200, 360)).toEqual([
    { xmin: 160, xmax: 180, offset: 0 },
    { xmin: -180, xmax: 180, offset: 20 },
    { xmin: -180, xmax: -160, offset: 380 },
  ])
  expect(worldParts(-200, 200, 0)).toEqual([{ xmin: -200, xmax: 200, offset: 0 }])
})

it('a tile request includes the token of its own server only', () => {
  const credential = IdentityManager.registerToken({ server: 'https://a.example/server', token: 'a&b' })
  const addressOf = (address: string) => {
    const image = new Image()
    loadPicture(image, address)
    const { src } = image
    image.src = ''
    return src
  }
  expect(addressOf('https://a.example/server/rest/services/Old/MapServer/tile/1/2/3')).toMatch(
    /3\?token=a%26b$/,
  )
  expect(addressOf('https://b.example/server/tile/1/2/3')).toBe('https://b.example/server/tile/1/2/3')
  credential.destroy()
})

it('a tile request renews an expired token, or has none if nobody is signed in', async () => {
  const services = inject('services')
  const { username, password } = inject('accounts').publisher
  const content = { f: 'json', username, password, client: 'referer', referer: location.origin }
  const url = `${services}/portal/sharing/rest/generateToken`
  const answer = await fetch(url, { method: 'POST', body: new URLSearchParams(content) })
  const { token } = (await answer.json()) as { token: string }
  const user = IdentityManager.registerToken({ server: `${services}/portal/sharing`, token })
  const own = IdentityManager.registerToken({ server: `${services}/server`, token: 'old', expires: 1 })
  const asked = async () => {
    const image = new Image()
    loadPicture(image, `${services}/server/rest/services/Light/MapServer/tile/4/6/3`)
    await expect.poll(() => image.src).not.toBe('')
    return new URL(image.src).searchParams.get('token')
  }
  expect(await asked()).toMatch(/.{20}/)
  user.destroy()
  own.expires = 1
  expect(await asked()).toBeNull()
  own.destroy()
})

it('the layer says why it shows nothing, and tries again by itself', async () => {
  const layer = makeMap()
  const told: (string | null)[] = []
  layer.on('drawing-error-change', ({ drawingError }) => told.push(drawingError))
  await expect.poll(() => layer.asked.length).toBe(1)
  layer.onError(new Error('The server is resting.'))
  await expect.poll(() => layer.drawingError).toBe('The server is resting.')
  // The user's own connection may have been the problem.
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => layer.asked.length).toBe(2)
  layer.asked[1]!.answer('red')
  await expect.poll(() => shown(layer)).toBe('red')
  expect(told).toEqual(['The server is resting.', null])
})

it.each(['png', 'jpg'])('an incomplete %s image is an error', async (format) => {
  const path = `/server/rest/services/AerialPictures/ImageServer/exportImage?f=image&format=${format}`
  const view = '&bbox=-10765000,4984000,-10764000,4985000&bboxSR=102100&imageSR=102100&size=100,100'
  const read = (start: string) => fetchPicture(start + path + view, new AbortController().signal)
  await expect(read(inject('services'))).resolves.toMatchObject({ width: 100 })
  await expect(read(`${inject('services')}/switch/cut`)).rejects.toThrow('Part of it may be missing')
})
