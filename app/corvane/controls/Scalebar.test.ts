import { expect, it, onTestFinished, vi } from 'vitest'
import Point from '../geometry/Point'
import { webMercatorTiles } from '../layers/webMercatorTiles'
import CorvaneMap from '../map'
import Scalebar, { type ScalebarOptions } from './Scalebar'
import roundLength from './scalebar/roundLength'

const feetPerMile = 5280

it.each([
  { distance: 100, short: feetPerMile, pixels: 50, value: 5 },
  { distance: 12, short: feetPerMile, pixels: 41.67, value: 0.5 },
  { distance: 1, short: feetPerMile, pixels: 56.82, value: 300, isShort: true },
  { distance: 1.2, short: 1000, pixels: 41.67, value: 50, isShort: true },
  { distance: 20_000, short: 1000, pixels: 50, value: 1000 },
  { distance: 30, short: 1000, pixels: 50, value: 1.5 },
])(
  'if 1000 pixels cover $distance, the bar stands for $value',
  ({ distance, short, pixels, value, isShort = false }) => {
    const length = roundLength(distance, 1000, short)!
    expect(length).toMatchObject({ value, isShort })
    expect(length.pixels).toBeCloseTo(pixels, 1)
  },
)

it('there is no bar without a distance', () => {
  expect(roundLength(0, 1000, 1000)).toBeNull()
  expect(roundLength(Number.NaN, 1000, 1000)).toBeNull()
})

let map: CorvaneMap

function createScalebar(options: ScalebarOptions, latitude = 60): Scalebar {
  const container = document.createElement('div')
  container.style.cssText = 'width: 600px; height: 400px'
  document.body.append(container)
  map = new CorvaneMap(container, { center: [10, latitude], zoom: 9, lods: webMercatorTiles(0, 18).lods })
  map.loadNow()
  const createdMap = map
  onTestFinished(() => {
    createdMap.destroy()
    container.remove()
  })
  return new Scalebar({ map, ...options })
}

/** The length of a bar on the ground, and the length that its label says, both in kilometers. */
function measureLine(line: Element): { ground: number; labeled: number } {
  const { left, right, top } = line.getBoundingClientRect()
  const origin = map.root.getBoundingClientRect()
  const [west, east] = [left, right].map((x) => map.toMap({ x: x - origin.x, y: top - origin.y }))
  const degrees = east!.getLongitude() - west!.getLongitude()
  const ground = degrees * 111.32 * Math.cos((west!.getLatitude() * Math.PI) / 180)
  const text = line.parentElement!.querySelector('.corvaneScalebarSecondNumber')!.textContent!
  return { ground, labeled: Number.parseFloat(text) * (text.endsWith('mi') ? 1.609 : 1) }
}

it('is correct at any latitude, and updates when the map moves', async () => {
  const { domNode } = createScalebar({ scalebarUnit: 'dual' })
  const lines = domNode.querySelectorAll('.corvaneScalebarLine')
  expect(lines).toHaveLength(2)
  for (const latitude of [60, 5, -75]) {
    await map.centerAt(new Point(10, latitude, 4326))
    for (const line of lines) {
      const { ground, labeled } = measureLine(line)
      expect(Math.abs(ground / labeled - 1), `at ${latitude}`).toBeLessThan(0.015)
    }
  }
})

it('a ruler goes from 0 to twice its first number', () => {
  const { domNode } = createScalebar({ scalebarUnit: 'metric' }, 0)
  const numbers = [...domNode.querySelectorAll('.corvaneScalebarLabel')].map((label) => label.textContent)
  expect(numbers).toEqual(['0', '15', '30km'])
})

it('reports invalid options, and draws nothing', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const options of [{ scalebarUnit: 'feet' }, { scalebarStyle: 'thick' }, { map: undefined }]) {
    const control = createScalebar(options)
    control.show()
    expect(control.domNode.childElementCount).toBe(0)
  }
  expect(error.mock.calls.flat()).toEqual([
    'scalebar unit only accepts english or metric or dual',
    'scalebar style must be ruler or line',
    "scalebar: unable to find the 'map' property in parameters",
  ])
  error.mockRestore()
})
