import { afterEach, expect, inject, it } from 'vitest'
import type Extent from '../geometry/Extent'
import { worldParts } from '../geometry/worlds'
import IdentityManager from '../IdentityManager'
import CorvaneMap, { type MapOptions } from '../map'
import SpatialReference from '../SpatialReference'
import DynamicMapServiceLayer from './DynamicMapServiceLayer'
import { fetchImage, loadImage } from './images'
import { webMercatorTiles, webMercatorWorld } from './webMercatorTiles'

type ImageRequest = { extent: Extent; width: number; respond(color: string | null): void }

/** A layer whose images arrive when the test calls `respond`. */
class TestLayer extends DynamicMapServiceLayer {
  readonly declaredClass = 'test.TestLayer'
  requests: ImageRequest[] = []

  constructor() {
    super(null)
    this.spatialReference = new SpatialReference(102100)
    this.initialExtent = webMercatorWorld()
    this.tileInfo = webMercatorTiles(0, 12)
    this.finishLoad()
  }

  getImageUrl(extent: Extent, width: number, height: number, callback: (url: string | null) => void): void {
    const respond = (color: string | null) => {
      const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${color}"/></svg>`
      callback(color && `data:image/svg+xml,${encodeURIComponent(svg)}`)
    }
    this.requests.push({ extent, width, respond })
  }
}

let map: CorvaneMap
afterEach(() => {
  map.destroy()
  map.container.remove()
})

function makeMap(options: MapOptions = {}): TestLayer {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [0, 0], zoom: 3, ...options })
  const layer = new TestLayer()
  map.addLayer(layer)
  return layer
}

function getCenterColor(layer: TestLayer): string | undefined {
  const canvas = layer.getNode()?.querySelector('canvas')
  const pixel = canvas?.getContext('2d')?.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data
  return pixel?.[3] ? { '255,0,0': 'red', '0,0,255': 'blue' }[pixel.slice(0, 3).join()] : undefined
}

it('the map shows the image of the current view, never a late one of an earlier view', async () => {
  const layer = makeMap()
  await expect.poll(() => layer.requests.length).toBe(1)
  await map.setLevel(4)
  await expect.poll(() => layer.requests.length).toBe(2)
  const [early, late] = layer.requests as [ImageRequest, ImageRequest]
  expect(late.extent.getWidth()).toBeCloseTo(map.extent.getWidth(), 0)
  late.respond('blue')
  await expect.poll(() => getCenterColor(layer)).toBe('blue')
  early.respond('red')
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(getCenterColor(layer)).toBe('blue')

  const events: string[] = []
  map.on('update-start', () => events.push('start'))
  map.on('update-end', () => events.push('end'))
  layer.refresh()
  await expect.poll(() => layer.requests.length).toBe(3)
  expect(getCenterColor(layer)).toBe('blue')
  layer.requests[2]!.respond('red')
  await expect.poll(() => getCenterColor(layer)).toBe('red')
  expect(events).toEqual(['start', 'end'])
})

it('no images are requested while the layer is hidden or out of scale', async () => {
  const layer = makeMap()
  await expect.poll(() => layer.requests.length).toBe(1)
  layer.hide()
  await map.setLevel(4)
  layer.setMinScale(map.getScale() / 4)
  layer.show()
  expect(layer.suspended).toBe(true)
  await map.setLevel(5)
  expect(layer.requests).toHaveLength(1)
  await map.setLevel(7)
  expect(layer.suspended).toBe(false)
  await expect.poll(() => layer.requests.length).toBe(2)
})

it('a failed image is reported, and the map still works', async () => {
  const layer = makeMap()
  const errors: Error[] = []
  layer.on('error', ({ error }) => errors.push(error))
  await expect.poll(() => layer.requests.length).toBe(1)
  const updateEnd = new Promise<Error | undefined>((resolve) =>
    layer.on('update-end', (end) => resolve(end.error)),
  )
  // Return a web page instead of an image.
  layer.getImageUrl = (_extent, _width, _height, callback) => callback('data:text/html,nothing')
  layer.refresh()
  expect(await updateEnd).toBeInstanceOf(Error)
  expect(errors).toHaveLength(1)
  await map.setLevel(4)
  expect(map.getLevel()).toBe(4)
})

it('each copy of the world in the view is requested in its own coordinates', async () => {
  const layer = makeMap({ center: [180, 0], zoom: 2 })
  await expect.poll(() => layer.requests.length).toBe(2)
  const [west, east] = layer.requests as [ImageRequest, ImageRequest]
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
  const getTileUrl = (url: string) => {
    const image = new Image()
    loadImage(image, url)
    const { src } = image
    image.src = ''
    return src
  }
  expect(getTileUrl('https://a.example/server/rest/services/Old/MapServer/tile/1/2/3')).toMatch(
    /3\?token=a%26b$/,
  )
  expect(getTileUrl('https://b.example/server/tile/1/2/3')).toBe('https://b.example/server/tile/1/2/3')
  credential.destroy()
})

it('a tile request renews an expired token, or has none if no one is signed in', async () => {
  const services = inject('services')
  const { username, password } = inject('accounts').publisher
  const content = { f: 'json', username, password, client: 'referer', referer: location.origin }
  const url = `${services}/portal/sharing/rest/generateToken`
  const response = await fetch(url, { method: 'POST', body: new URLSearchParams(content) })
  const { token } = (await response.json()) as { token: string }
  const portalCredential = IdentityManager.registerToken({ server: `${services}/portal/sharing`, token })
  const serverCredential = IdentityManager.registerToken({
    server: `${services}/server`,
    token: 'old',
    expires: 1,
  })
  const getToken = async () => {
    const image = new Image()
    loadImage(image, `${services}/server/rest/services/Light/MapServer/tile/4/6/3`)
    await expect.poll(() => image.src).not.toBe('')
    return new URL(image.src).searchParams.get('token')
  }
  expect(await getToken()).toMatch(/.{20}/)
  portalCredential.destroy()
  serverCredential.expires = 1
  expect(await getToken()).toBeNull()
  serverCredential.destroy()
})

it('the layer says why it shows nothing, and tries again by itself', async () => {
  const layer = makeMap()
  const errors: (string | null)[] = []
  layer.on('drawing-error-change', ({ drawingError }) => errors.push(drawingError))
  await expect.poll(() => layer.requests.length).toBe(1)
  layer.onError(new Error('The server is resting.'))
  await expect.poll(() => layer.drawingError).toBe('The server is resting.')
  // The user's own connection may have been the problem.
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => layer.requests.length).toBe(2)
  layer.requests[1]!.respond('red')
  await expect.poll(() => getCenterColor(layer)).toBe('red')
  expect(errors).toEqual(['The server is resting.', null])
})

it.each(['png', 'jpg'])('an incomplete %s image is an error', async (format) => {
  const path = `/server/rest/services/AerialPictures/ImageServer/exportImage?f=image&format=${format}`
  const viewParameters = '&bbox=-10765000,4984000,-10764000,4985000&bboxSR=102100&imageSR=102100&size=100,100'
  const read = (server: string) => fetchImage(server + path + viewParameters, new AbortController().signal)
  await expect(read(inject('services'))).resolves.toMatchObject({ width: 100 })
  await expect(read(`${inject('services')}/switch/cut`)).rejects.toThrow('Part of it may be missing')
})
