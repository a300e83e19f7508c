import changeTexts from 'toolkit/changeTexts'
import { afterEach, expect, inject, it, vi } from 'vitest'
import config from '../config'
import Extent from '../geometry/Extent'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import Polyline from '../geometry/Polyline'
import { lngLatToXY } from '../geometry/webMercatorUtils'
import { plainMap } from '../layers/drawing/plainMap.fixture'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map'
import jsapi from '../nls/jsapi'
import GeometryService from '../tasks/GeometryService'
import Measurement, { type MeasurementOptions } from './Measurement'

const texts = jsapi.widgets.measurement
const service = () =>
  new GeometryService(`${inject('services')}/server/rest/services/Utilities/Geometry/GeometryServer`)

let map: CorvaneMap
let control: Measurement
let log: unknown[][]

afterEach(() => {
  vi.restoreAllMocks()
  control.destroy()
  expect(map.graphics.graphics).toEqual([])
  map.destroy()
  map.container.remove()
  config.defaults.geometryService = undefined
})

/** Opens the control on a map with this coordinate system and extent, by default five degrees around the origin. */
async function open(options: MeasurementOptions = {}, [wkid, x, y, size] = [4326, 0, 0, 5]) {
  document.body.style.margin = '0'
  const extent = new Extent(x! - size!, y! - size!, x! + size!, y! + size!, wkid)
  map = plainMap(400, 400, { extent }, wkid)
  // The definitions of less common coordinate systems have to load first.
  await vi.waitUntil(() => map.loaded)
  control = new Measurement({ map, ...options })
  document.body.append(control.domNode)
  log = []
  control.on('measure', ({ total, segment }) => log.push(['measure', total, segment]))
  control.on('measure-end', ({ value }) => log.push(['end', value]))
  control.startup()
}

const eventAt = ([x, y]: number[]) =>
  ({ mapPoint: new Point(x!, y!, map.spatialReference) }) as MapPointerEvent
const click = (...points: number[][]) => {
  for (const point of points) map.onClick(eventAt(point))
}
const end = () => map.onDblClick(eventAt([0, 0]))
const button = (name: string) =>
  [...control.domNode.querySelectorAll('button')].find(({ textContent }) => textContent!.includes(name))!
const menu = () => control.domNode.querySelector('select')!
const selectUnit = (unit: string) => {
  menu().value = [...menu().options].find(({ text }) => text === unit)!.value
  menu().dispatchEvent(new Event('change'))
  return result()
}
const getAllResults = () => [...menu().options].map(({ text }) => selectUnit(text))
const result = () => control.resultValue.textContent
const coordinates = () =>
  [...control.domNode.querySelectorAll('tbody td')].map(({ textContent }) => textContent)

it('measures a degree of the equator and a square degree on the ellipsoid, in every unit', async () => {
  await open()
  button('Distance').click()
  click([0, 0], [0.5, 0], [1, 0])
  end()
  expect(getAllResults()).toEqual([
    '69.17 Miles',
    '111.32 Kilometers',
    '365,221.43 Feet',
    '111,319.49 Meters',
    '121,740.48 Yards',
    '60.11 Nautical Miles',
  ])
  expect((log.at(-1)![1] as number) * 1852).toBeCloseTo(111_319.4908, 3)

  button('Area').click()
  expect(result()).toBe('\u00a0')
  click([0, 0], [1, 0], [1, 1], [0, 1])
  end()
  expect(getAllResults()).toEqual([
    '3,041,565.37 Acres',
    '4,752.45 Sq Miles',
    '12,308.78 Sq Kilometers',
    '1,230,877.84 Hectares',
    '14,721,176,400 Sq Yards',
    '132,490,588,000 Sq Feet',
    '12,308,778,400 Sq Meters',
  ])
  // Each tool keeps its unit.
  button('Distance').click()
  expect([result(), control.getUnit()]).toEqual(['\u00a0', 'Nautical Miles'])
})

it('adds up the parts of an outline that crosses itself, and measures the short way across the date line', async () => {
  await open({ defaultAreaUnit: 'corvaneSquareKilometers', defaultLengthUnit: 'corvaneMeters' })
  control.setTool('area', true)
  click([0, 0], [1, 1], [1, 0], [0, 1])
  end()
  expect(control._outputResult(control.result)).toBeCloseTo(12_308.778 / 2, -1)
  click([179.5, 0], [180.5, 0], [-179.5, 1], [179.5, 1])
  end()
  expect(result()).toBe('12,308.78 Sq Kilometers')
  control.setTool('distance', true)
  click([179.5, 0], [-179.5, 0])
  end()
  expect(result()).toBe('111,319.49 Meters')
  click([0, 0], [0, 0.000_000_1])
  expect(result()).toBe('0.011 Meters')
})

it('shows the length of a line while it is drawn, until a double click or Escape ends it', async () => {
  await open({ defaultLengthUnit: 'corvaneKilometers' }, [102100, 0, 0, 20_000])
  const surface = map.root.querySelector<HTMLElement>('.corvane-map-surface')!
  const { extent } = map
  const { left, top } = surface.getBoundingClientRect()
  const sendPointer = (type: string, x: number, y: number) =>
    surface.dispatchEvent(
      new PointerEvent(type, {
        clientX: left + x,
        clientY: top + y,
        pointerId: 1,
        pointerType: 'mouse',
      }),
    )
  const clickAt = (x: number, y: number) => {
    sendPointer('pointerdown', x, y)
    sendPointer('pointerup', x, y)
  }
  const hint = changeTexts(jsapi.toolbars.draw, { start: (text) => `${text} (<b>Ctrl</b>)` })
  button('Distance').click()
  expect(control.domNode.textContent).toContain('(Ctrl)')
  hint.remove()
  clickAt(100, 200)
  sendPointer('pointermove', 200, 200)
  expect(result()).toBe('10.00 Kilometers')
  expect(log.at(-1)).toEqual(['measure', expect.closeTo(10, 1), expect.closeTo(10, 1)])
  clickAt(200, 200)
  sendPointer('pointermove', 200, 300)
  expect(result()).toMatch(/^19\.9\d Kilometers$/)
  expect(log.at(-1)).toEqual(['measure', expect.closeTo(19.9, 1), expect.closeTo(9.9, 1)])
  // If the pointer leaves the map, the segment that followed it doesn't count.
  sendPointer('pointerleave', 400, 300)
  expect(result()).toBe('10.00 Kilometers')
  clickAt(300, 200)
  clickAt(303, 202)
  expect(result()).toBe('20.00 Kilometers')
  expect(log.at(-1)).toEqual(['end', expect.closeTo(20, 1)])
  expect(map.graphics.graphics).toHaveLength(4)
  expect(map.extent).toBe(extent)

  clickAt(100, 100)
  expect(map.graphics.graphics).toHaveLength(2)
  clickAt(150, 100)
  sendPointer('pointermove', 150, 300)
  expect(result()).toMatch(/^2\d/)
  surface.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  expect(result()).toBe('5.00 Kilometers')
  expect(log.at(-1)![0]).toBe('end')
})

it('closing a tool restores zooming by double click, and a new drawing clears the old one', async () => {
  await open()
  const changes: unknown[] = []
  control.on('tool-change', ({ activeTool, unit, previousTool }) =>
    changes.push([activeTool, unit, previousTool]),
  )
  button('Distance').click()
  expect(map.isDoubleClickZoom).toBe(false)
  click([0, 0], [1, 0])
  button('Area').click()
  expect(result()).toBe('\u00a0')
  expect(map.graphics.graphics).toHaveLength(3)
  click([2, 2])
  expect(map.graphics.graphics).toHaveLength(1)
  button('Area').click()
  expect([control.activeTool, map.isDoubleClickZoom, map.graphics.graphics.length]).toEqual([null, true, 0])
  click([0, 0], [1, 1])
  expect(map.graphics.graphics).toEqual([])
  expect(changes).toEqual([
    ['distance', 'Miles', null],
    ['area', 'Acres', 'distance'],
    [null, '', 'area'],
  ])

  control.setTool('distance', true)
  click([0, 0], [1, 0])
  control.clearResult()
  expect([control.activeTool, result(), map.graphics.graphics.length]).toEqual(['distance', '\u00a0', 0])
})

it('shows the coordinates of a location in every format', async () => {
  config.defaults.geometryService = service()
  await open({ advancedLocationUnits: true }, [102100, -8_575_700, 4_707_000, 2000])
  button('Location').click()
  expect(coordinates()).toEqual(['---', '---', '---', '---'])
  const [x, y] = lngLatToXY(-77.0365, 38.8977)
  map.onMouseMove(eventAt([x, y]))
  expect(coordinates().slice(2)).toEqual(['-77.036500', '38.897700'])
  click([x, y])
  await expect.poll(() => coordinates()[0]).toBe('-77.036500')
  selectUnit('Degrees, Minutes, Seconds')
  await expect.poll(() => coordinates()[0]).toMatch(/^-77°2'11\.\d+"$/)
  for (const [format, text] of [
    ['MGRS', /^18S ?UJ ?23394 ?07395$/],
    ['USNG', '18S UJ 23394 07395'],
    ['UTM', /^18/],
    ['GeoRef', /^GJ/],
    ['GARS', /^206/],
  ] as const) {
    selectUnit(format)
    await expect.poll(result).toMatch(text)
    expect(log.at(-1)).toEqual(['end', result()])
  }
  expect(menu().options).toHaveLength(7)
})

it('reports a failure of the geometry service, and ignores its late responses', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const requests: { resolve(texts: string[]): void; reject(error: Error): void }[] = []
  config.defaults.geometryService = service()
  vi.spyOn(config.defaults.geometryService, 'toGeoCoordinateString').mockImplementation(() => {
    const response = new Promise<string[]>((resolve, reject) => requests.push({ resolve, reject }))
    return Object.assign(response, { cancel() {} })
  })
  await open({ advancedLocationUnits: true, defaultLocationUnit: 'corvaneMGRS' })
  control.setTool('location', true)
  click([0, 0])
  await expect.poll(result).toBe(texts.NLS_calculating)
  click([1, 1])
  await expect.poll(() => requests.length).toBe(2)
  requests[1]!.resolve(['second'])
  await expect.poll(result).toBe('second')
  requests[0]!.resolve(['first'])
  click([2, 2])
  await expect.poll(() => requests.length).toBe(3)
  expect(result()).toBe('second')
  requests[2]!.reject(new Error('busy'))
  await expect.poll(result).toBe(texts.NLS_geometry_service_error)
  expect(log).toEqual([['end', 'second'], ['end', null]]) // biome-ignore format: short
})

it('measures immediately on a national grid, and ends with the result of the geometry service', async () => {
  config.defaults.geometryService = service()
  await open({ defaultLengthUnit: 'corvaneMeters' }, [27700, 530_000, 180_000, 10_000])
  control.setTool('distance', true)
  click([530_000, 180_000])
  map.onMouseMove(eventAt([535_000, 180_000]))
  expect(result()).toMatch(/^5,00\d\.\d\d Meters$/)
  click([535_000, 180_000])
  end()
  expect(log.at(-1)![0]).toBe('measure')
  await expect.poll(() => log.at(-1)![0]).toBe('end')
  expect(result()).toMatch(/^5,00\d\.\d\d Meters$/)

  control.setTool('location', true)
  click([530_000, 180_000])
  await expect.poll(() => coordinates()[0]).toMatch(/^-0\.12\d{4}$/)
  expect(control.domNode.querySelector<HTMLElement>('tbody tr:last-child')!.hidden).toBe(true)
})

it("uses the geometry service if the page doesn't know the map's coordinate system", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  config.defaults.geometryService = service()
  const lengths = vi.spyOn(config.defaults.geometryService, 'lengths')
  lengths.mockImplementation(() => Object.assign(Promise.resolve({ lengths: [12.3] }), { cancel() {} }))
  await open({}, [999_999, 0, 0, 100])
  control.setTool('distance', true)
  click([0, 0], [50, 0])
  end()
  await expect.poll(result).toBe('12.30 Miles')
  expect(lengths.mock.calls[0]![0]).toMatchObject({ lengthUnit: 9093, calculationType: 'geodesic' })
})

it('measures a given geometry', async () => {
  const line = new Polyline({ paths: [[[0, 0], [1, 0]]], spatialReference: { wkid: 4326 } }) // biome-ignore format: coordinates
  await open({ geometry: line })
  expect([control.activeTool, result(), map.graphics.graphics.length]).toEqual(['distance', '69.17 Miles', 3])
  const area = new Polygon({ rings: [[[0, 0], [0, 1], [1, 1], [0, 0]]], spatialReference: { wkid: 4326 } }) // biome-ignore format: coordinates
  control._measureCustomGeometry(area)
  expect(result()).toMatch(/^1,52\d,\d{3}\.\d\d Acres$/)
  control._measureCustomGeometry(new Point(-0.5, 1, 4326))
  await expect.poll(coordinates).toEqual(['-0.500000', '1.000000', '---', '---'])
})
