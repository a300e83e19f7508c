import config from 'corvane/config'
import type Geometry from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import { webMercatorTiles } from 'corvane/layers/webMercatorTiles'
import CorvaneMap, { type MapPointerEvent } from 'corvane/map'
import SpatialReference from 'corvane/SpatialReference'
import GeometryService from 'corvane/tasks/GeometryService'
import type { LiveAppConfig } from 'kesto/AppConfig'
import freshPage from 'kesto/testPage'
import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import { findBaseMapSystem, getUnconfiguredUnitOptions, processMapUnits } from './baseMapSystem'
import './css/style.css'
import nls from './nls/strings.json'
import type { OutputOptions, OutputSystem } from './OutputSystem'
import Widget from './Widget'
import templateString from './Widget.html?raw'

const geographic = { isGeographicCS: true, isGeographicUnit: true, defaultUnit: 'DEGREE', unitRate: 1 }
const projected = { isProjectedCS: true, isProjectUnit: true, defaultUnit: 'METER', unitRate: 1 }

function system(wkid: number, outputUnit: string, options: Partial<OutputOptions>): OutputSystem {
  return { wkid, outputUnit, label: `System ${wkid}`, options: options as OutputOptions }
}

const degrees = system(4326, 'DECIMAL_DEGREES', geographic)
const britain = system(27700, 'METER', { ...projected, spheroidCS: 4277 })

let map: CorvaneMap
let widget: Widget

beforeEach(() => {
  const url = `${inject('services')}/server/rest/services/Utilities/Geometry/GeometryServer`
  config.defaults.geometryService = new GeometryService(url)
})

afterEach(() => {
  widget.destroy()
  map.destroy()
  appInfo.isRunInMobile = false
  vi.restoreAllMocks()
})

async function open(systems: OutputSystem[], wkid = 102100): Promise<Widget> {
  map = new CorvaneMap(freshPage(), {
    center: new Point(-0.1276, 51.5072, 4326),
    zoom: 6,
    spatialReference: new SpatialReference(wkid),
    ...(wkid === 102100 && { lods: webMercatorTiles(0, 18).lods }),
  })
  map.loadNow()
  await expect.poll(() => map.loaded).toBe(true)
  widget = new Widget({
    map,
    nls,
    templateString,
    appConfig: {} as LiveAppConfig,
    config: { spatialReferences: systems, decimalPlaces: 3, addSeparator: true },
  })
  widget.postCreate()
  widget.setPosition({ left: 10, bottom: 10 }, map.root)
  widget.startup()
  widget.setState('opened')
  widget.onOpen()
  await expect.poll(() => widget.selectedItem).toBeTruthy()
  return widget
}

const readout = () => widget.domNode.querySelector('.coordinate-info')!.textContent
const click = (x: number, y: number, wkid = 4326) =>
  map.onClick({ mapPoint: new Point(x, y, wkid) } as MapPointerEvent)
const button = () => widget.domNode.querySelector<HTMLElement>('.coordinate-locate')!

it.each([
  [102100, degrees, [-13_692_297, 5_621_521], '45.000  -123.000 Degrees'],
  [102100, system(4326, 'DEGREE_MINUTE_SECONDS', geographic), [0, 0], '0° 00′ 00.000″ N  0° 00′ 00.000″ E'],
  [102100, system(3857, 'MGRS', { ...projected, isGeographicUnit: true }), [592_000, 8_500_000], '32VKN'],
  [102100, system(3857, 'METER', projected), [1_234_567.8912, -2], '1,234,567.891  -2.000 Meters'],
  // This point is in the next copy of the world, to the right.
  [102100, degrees, [20_037_508.34 + 1_113_194.9, 0], '0.000  -170.000 Degrees'],
  [4326, system(4326, 'DEGREE', geographic), [-123, 45], '-123.000  45.000 Degrees'],
  [4326, system(4326, 'USNG', geographic), [-77.0365, 38.8977], '18S UJ 23394 07395'],
  [4326, system(4326, 'MGRS', geographic), [10, 130], nls.projectError],
  [
    4326,
    system(3857, 'KILOMETERS', { ...projected, unitRate: 0.001 }),
    [180, 0],
    '20,037.508  0.000 Kilometers',
  ],
  [27700, britain, [530_000, 180_000], '530,000.000  180,000.000 Meters'],
  [
    27700,
    system(27700, 'FOOT', { ...projected, unitRate: 1 / 0.3048 }),
    [3048, 304.8],
    '10,000.000  1,000.000 Feet',
  ],
] as const)(
  'on a map in system %i, coordinates are shown in system %o',
  async (wkid, outputSystem, [x, y], text) => {
    await open([outputSystem], wkid)
    expect(readout()).toBe(nls.realtimeLabel)
    map.onMouseMove({ mapPoint: new Point(x, y, map.spatialReference) } as MapPointerEvent)
    expect(readout()).toContain(text)
  },
)

it.each([undefined, 'MILE'])(
  'a system whose unit is %s is completed with its default unit',
  async (outputUnit) => {
    await open([{ wkid: 4326, outputUnit } as OutputSystem])
    expect(widget.selectedItem).toMatchObject({ name: 'WGS 84', outputUnit: 'DEGREE' })
    map.onMouseMove({ mapPoint: new Point(0, 0, map.spatialReference) } as MapPointerEvent)
    expect(readout()).toContain('0.000  0.000 Degrees')
  },
)

it('seconds and minutes are never rounded up to 60', async () => {
  await open([degrees])
  expect(widget.degToDMS(59.99999999, 'LAT')).toBe('60° 00′ 00.000″ N')
  expect(widget.degToDMS(-12.3499999999, 'LON')).toBe('12° 21′ 00.000″ W')
  expect(widget.degToDMS(-0.00000001, 'LAT')).toBe('0° 00′ 00.000″ N')
})

it('the service converts a click to another system, and the location is marked', async () => {
  await open([britain])
  expect(readout()).toBe('')
  click(-0.1276, 51.5072)
  expect(widget.graphicsLayer.graphics).toEqual([])

  button().click()
  expect(readout()).toBe(nls.hintMessage)
  expect(map.showInfoWindowOnClick).toBe(false)
  const { x, y } = new Point(-14_204, 6_711_500, 102100)
  click(x, y, 102100)
  expect(readout()).toBe(nls.computing)
  await expect.poll(readout).toMatch(/^5\d\d,\d{3}\.\d{3} {2}1\d\d,\d{3}\.\d{3} Meters$/)
  expect(widget.graphicsLayer.graphics).toHaveLength(1)
  map.onKeyDown(new KeyboardEvent('keydown', { key: 'Enter' }))
  expect(widget.graphicsLayer.graphics[0]!.geometry).toEqual(map.visibleCenter)

  button().click()
  expect([readout(), widget.graphicsLayer.graphics.length, map.showInfoWindowOnClick]).toEqual(['', 0, true])
})

it('only the response for the last click is shown, or an error if it fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await open([britain, degrees])
  const projections: { resolve(found: Geometry[]): void; reject(error: Error): void }[] = []
  vi.spyOn(config.defaults.geometryService!, 'project').mockImplementation(() => {
    const projection = new Promise<Geometry[]>((resolve, reject) => projections.push({ resolve, reject }))
    return Object.assign(projection, { cancel() {} })
  })
  const nextTask = () => new Promise((resolve) => setTimeout(resolve))
  button().click()
  click(0, 50)
  click(1, 51)
  projections[1]!.resolve([new Point(1, 2, 27700)])
  await expect.poll(readout).toBe('1.000  2.000 Meters')
  projections[0]!.resolve([new Point(3, 4, 27700)])
  await nextTask()
  expect(readout()).toBe('1.000  2.000 Meters')

  click(2, 52)
  projections[2]!.reject(new Error('busy'))
  await expect.poll(readout).toBe(nls.projectError)

  click(3, 53)
  widget.onClickMenu(widget.popMenu!.items[1]!)
  projections[3]!.resolve([new Point(5, 6, 27700)])
  await nextTask()
  expect(readout()).toBe(nls.realtimeLabel)
})

it('shows the coordinates of the map’s center on phones', async () => {
  appInfo.isRunInMobile = true
  await open([degrees, britain])
  expect(readout()).toBe('51.507  -0.128 Degrees')
  // The hint for pointer users doesn't reserve any width.
  expect(widget.domNode.querySelector('[data-widest]')?.getAttribute('data-widest')).toHaveLength(22)
  await map.centerAt(new Point(10, 20, 4326))
  expect(readout()).toBe('20.000  10.000 Degrees')
  widget.onClickMenu(widget.popMenu!.items[1]!)
  await expect.poll(readout).toContain('Meters')
  // The window is now as wide as on a desktop.
  appInfo.isRunInMobile = false
  await map.panBy(0.1, 0)
  expect(readout()).toBe('')
})

it('releases the map’s clicks and removes its layer when it is destroyed', async () => {
  await open([degrees])
  button().click()
  widget.destroy()
  expect(map.showInfoWindowOnClick).toBe(true)
  expect(map.graphicsLayerIds).toEqual([])
})

it('shows coordinates on a map without a basemap', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  await open([], 27700)
  expect(error.mock.calls[0]).toEqual([new Error('no baseMap')])
  map.onMouseMove({ mapPoint: new Point(5, 6, 27700) } as MapPointerEvent)
  expect(readout()).toBe('5.000  6.000')
})

it('recognizes the map’s own system by its other ID', async () => {
  const reference = { wkid: 102711, latestWkid: 3424 }
  const baseMapLayers = [{ url: 'https://example.org/MapServer' }]
  vi.spyOn(window, 'fetch').mockResolvedValue(
    Response.json({ units: 'corvaneFeet', spatialReference: reference }),
  )
  const map = {
    spatialReference: new SpatialReference(reference),
    itemInfo: { itemData: { baseMap: { baseMapLayers } } },
  }
  expect((await findBaseMapSystem(map as unknown as CorvaneMap, 'english')).wkid).toBe(102711)
})

it('keeps its width while the numbers change, and stays within the map', async () => {
  await open([system(3857, 'METER', projected)])
  const hoverAt = (x: number) => {
    map.onMouseMove({ mapPoint: new Point(x, x, 102100) } as MapPointerEvent)
    return widget.domNode.getBoundingClientRect()
  }
  const { width } = hoverAt(-10_000_000)
  expect([hoverAt(7), hoverAt(10_000_000), hoverAt(-3_000)].map((box) => box.width)).toEqual([
    width,
    width,
    width,
  ])
  widget.setPosition({ left: 950, bottom: 10 }, map.root)
  await map.panBy(0.1, 0)
  expect(map.root.getBoundingClientRect().right - hoverAt(1).right).toBe(5)
})

it('converts the units of services according to the portal’s settings', async () => {
  const convertUnit = (...args: Parameters<typeof getUnconfiguredUnitOptions>) => {
    const { outputUnit, unitRate } = getUnconfiguredUnitOptions(...args)
    return [outputUnit, unitRate]
  }
  expect(convertUnit('corvaneMeters', 'english', false)).toEqual(['FOOT', 1 / 0.3048])
  expect(convertUnit('corvaneFeet', 'metric', false)).toEqual(['METER', 0.3048])
  expect(convertUnit('corvaneDecimalDegrees', 'metric', false)).toEqual(['DECIMAL_DEGREES', 1])
  expect(convertUnit('corvaneMeters', 'english', true)).toEqual(['DECIMAL_DEGREES', 1])
  const tileInfo = { spatialReference: { wkid: 2263 } }
  expect(await processMapUnits({ tileInfo })).toMatchObject({ units: 'FOOT_US' })
})
