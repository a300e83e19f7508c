import { afterEach, expect, inject, it, vi } from 'vitest'
import Extent from '../geometry/Extent'
import Point from '../geometry/Point'
import CorvaneMap from '../map'
import takeSnapshot from '../map/takeSnapshot'
import SpatialReference from '../SpatialReference'
import VectorTileLayer from './VectorTileLayer'
import whenLoaded from './whenLoaded'

const services = inject('services')
const path = '/server/rest/services/Streets/VectorTileServer'
const serviceUrl = services + path
let map: CorvaneMap | undefined
afterEach(() => {
  map?.destroy()
  map?.container.remove()
  map = undefined
})

function open(center: [number, number], zoom: number): CorvaneMap {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  return (map = new CorvaneMap(container, { center, zoom }))
}

/** The URL of a style with a single color for land, with tiles from the given URL. */
function createStyleUrl(tiles: string, sourceOptions: object = {}): string {
  const style = {
    version: 8,
    sources: { world: { type: 'vector', ...sourceOptions, ...(tiles && { tiles: [tiles] }) } },
    layers: [
      { id: 'sea', type: 'background', paint: { 'background-color': '#0000ff' } },
      {
        id: 'land',
        type: 'fill',
        source: 'world',
        'source-layer': 'land',
        paint: { 'fill-color': '#ff0000' },
      },
    ],
  }
  return URL.createObjectURL(new Blob([JSON.stringify(style)], { type: 'application/json' }))
}
const updateEnd = (layer: VectorTileLayer) => new Promise((resolve) => layer.once('update-end', resolve))
const colorAt = (x: number, y: number) => [
  ...takeSnapshot(map!).getContext('2d')!.getImageData(x, y, 1, 1).data,
]

it('a service is drawn in its own style, even when zoomed in beyond its last level', async () => {
  // By default, browsers record too few requests: the modules of a test page alone reach the limit.
  performance.setResourceTimingBufferSize(5000)
  const layer = new VectorTileLayer(serviceUrl)
  await whenLoaded(layer)
  expect(layer).toMatchObject({
    styleUrl: `${serviceUrl}/resources/styles/root.json`,
    copyright: expect.stringContaining('Natural Earth'),
    spatialReference: { wkid: 102100 },
  })
  // A park, at a level beyond the service's last tiles.
  open([-96.7026, 40.8136], 17).addLayer(layer)
  expect(await updateEnd(layer)).toEqual({ error: undefined })
  expect(map!.getMaxZoom()).toBe(17)
  const requests = performance
    .getEntriesByType('resource')
    .filter(({ name }) => name.includes(`${path}/tile/`))
  expect(requests.length).toBeGreaterThan(0)
  expect(requests.filter(({ name }) => Number(/tile\/(\d+)/.exec(name)![1]) > 16)).toEqual([])
  const countColors = () => {
    const { data } = takeSnapshot(map!).getContext('2d')!.getImageData(0, 0, 400, 300)
    return new Set(new Uint32Array(data.buffer)).size
  }
  await expect.poll(countColors).toBeGreaterThan(50)
})

it('opacity applies to the layer as a whole, including its background', async () => {
  const layer = new VectorTileLayer(createStyleUrl(`${serviceUrl}/tile/{z}/{y}/{x}.pbf`), { opacity: 0.5 })
  // France is at the center, with the Bay of Biscay to the left.
  open([2, 46.5], 5).addLayer(layer)
  await updateEnd(layer)
  const isAbout = (x: number, expected: number[]) =>
    colorAt(x, 150).every((value, index) => Math.abs(value - expected[index]!) < 3)
  await expect.poll(() => isAbout(200, [255, 0, 0, 128]) || colorAt(200, 150)).toBe(true)
  expect(isAbout(10, [0, 0, 255, 128]) || colorAt(10, 150)).toBe(true)
})

it("a coarser tile replaces tiles that the service doesn't have, and is requested only once", async () => {
  const originalFetch = window.fetch
  const spy = vi.spyOn(window, 'fetch').mockImplementation((input, init) => {
    const url = String(input instanceof Request ? input.url : input)
    const level = Number(/tile\/(\d+)/.exec(url)?.[1] ?? 0)
    return level > 2 ? Promise.resolve(new Response('', { status: 404 })) : originalFetch(input, init)
  })
  const layer = new VectorTileLayer(createStyleUrl('', { url: serviceUrl }))
  open([2, 46.5], 5).addLayer(layer)
  expect(await updateEnd(layer)).toEqual({ error: undefined })
  await expect.poll(() => colorAt(200, 150)).toEqual([255, 0, 0, 255])
  const urls = spy.mock.calls.map(([input]) => String(input instanceof Request ? input.url : input))
  expect(new Set(urls).size).toBe(urls.length)
  spy.mockRestore()
})

it('a coarser tile is requested again after a temporary server error', async () => {
  const originalFetch = window.fetch
  let hasRecovered = false
  const spy = vi.spyOn(window, 'fetch').mockImplementation((input, init) => {
    const url = String(input instanceof Request ? input.url : input)
    const level = Number(/tile\/(\d+)/.exec(url)?.[1] ?? 0)
    if (level > 2) return Promise.resolve(new Response('', { status: 404 }))
    return level < 2 || hasRecovered
      ? originalFetch(input, init)
      : Promise.resolve(new Response('', { status: 503 }))
  })
  const layer = new VectorTileLayer(createStyleUrl('', { url: serviceUrl }))
  layer.on('error', () => {})
  open([2, 46.5], 5).addLayer(layer)
  expect(await updateEnd(layer)).toMatchObject({ error: expect.any(Error) })
  hasRecovered = true
  await map!.centerAt(new Point(30, 50))
  await expect.poll(() => colorAt(200, 150)).toEqual([255, 0, 0, 255])
  spy.mockRestore()
})

it('tiles that failed are requested again', async () => {
  const originalFetch = window.fetch
  let isDown = true
  const spy = vi.spyOn(window, 'fetch').mockImplementation((input, init) => {
    const url = String(input instanceof Request ? input.url : input)
    return isDown && url.includes('/tile/')
      ? Promise.resolve(new Response('', { status: 503 }))
      : originalFetch(input, init)
  })
  const layer = new VectorTileLayer(createStyleUrl(`${serviceUrl}/tile/{z}/{y}/{x}.pbf`))
  open([2, 46.5], 5).addLayer(layer)
  expect(await updateEnd(layer)).toMatchObject({ error: expect.any(Error) })
  isDown = false
  window.dispatchEvent(new Event('online'))
  await expect.poll(() => colorAt(200, 150), { timeout: 3000 }).toEqual([255, 0, 0, 255])
  spy.mockRestore()
})

it('neighbors of a missing tile are still drawn, and an error is reported if all tiles are missing', async () => {
  const originalFetch = window.fetch
  let missing = /./
  const spy = vi.spyOn(window, 'fetch').mockImplementation((input, init) => {
    const url = String(input instanceof Request ? input.url : input)
    const isMissing = url.includes('/tile/') && missing.test(url)
    return isMissing ? Promise.resolve(new Response('', { status: 404 })) : originalFetch(input, init)
  })
  const { container } = open([0, 0], 1)
  const draw = async () => {
    map!.destroy()
    const spatialReference = new SpatialReference(32632)
    const extent = new Extent(200_000, 5_450_000, 600_000, 5_750_000, spatialReference)
    map = new CorvaneMap(container, { extent, spatialReference })
    map.loadNow()
    const layer = new VectorTileLayer(createStyleUrl(`${serviceUrl}/tile/{z}/{y}/{x}.pbf`))
    map.addLayer(layer)
    await updateEnd(layer)
    return layer
  }
  expect((await draw()).drawingError).toBeTruthy()
  // The tile at the center of the view, with land all around.
  missing = /tile\/6\/21\/33/
  expect((await draw()).drawingError).toBe(null)
  const cornerColors = () => [5, 395].flatMap((x) => [5, 295].map((y) => colorAt(x, y).join()))
  await expect.poll(cornerColors).toContain('255,0,0,255')
  spy.mockRestore()
})

it("broken styles and tiles are reported, and don't affect other layers", async () => {
  for (const failure of ['status:404', 'html', 'cut', 'error:500']) {
    const layer = new VectorTileLayer(`${services}/switch/${failure}${path}/resources/styles/root.json`)
    await expect(whenLoaded(layer), failure).rejects.toThrow()
  }
  await expect(whenLoaded(new VectorTileLayer(`${services}${path}?f=json`)), 'no style').resolves.toBeTruthy()
  await expect(
    whenLoaded(new VectorTileLayer(`${services}/portal/sharing/rest/portals/self?f=json`)),
  ).rejects.toThrow('no style for vector tiles')
  open([2, 46.5], 4)
  for (const failure of ['status:503', 'html', 'cut', 'error:500']) {
    const layer = new VectorTileLayer(
      createStyleUrl(`${services}/switch/${failure}${path}/tile/{z}/{y}/{x}.pbf`),
    )
    layer.on('error', () => {})
    map!.addLayer(layer)
    expect(await updateEnd(layer), failure).toMatchObject({ error: expect.any(Error) })
    expect(layer.drawingError, failure).toBeTruthy()
    map!.removeLayer(layer)
  }
  const good = new VectorTileLayer(createStyleUrl(`${serviceUrl}/tile/{z}/{y}/{x}.pbf`))
  map!.addLayer(good)
  expect(await updateEnd(good)).toEqual({ error: undefined })
})
