import { expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import GraphicsLayer from '../layers/GraphicsLayer'
import OpenStreetMapLayer from '../layers/OpenStreetMapLayer'
import CorvaneMap from '../map'
import { findNearestPoint } from './snapping'

const allTargets = { snapToPoint: true, snapToVertex: true, snapToEdge: true }
const line = new Polyline({ paths: [[[0, 0], [10, 0], [10, 10]]] }) // biome-ignore format: positions
const area = new Polygon({ rings: [[[0, 0], [0, 9], [9, 9], [9, 0], [0, 0]]] }) // biome-ignore format: positions

it.each([
  ['a point within reach', new Point(1, 1), [2, 1], {}, { x: 1, y: 1 }],
  ['a point out of reach', new Point(1, 1), [5, 1], {}, null],
  ['a corner before its edges', line, [9, 0.5], {}, { x: 10, y: 0 }],
  ['an edge', line, [5, 1], {}, { x: 5, y: 0 }],
  ['only corners', line, [5, 1], { snapToEdge: false }, null],
  ['an edge if corners are disabled', line, [9, 0.5], { snapToVertex: false }, { x: 9, y: 0 }],
  ['an edge of an area, from inside', area, [4, 8], {}, { x: 4, y: 9 }],
])('the pointer snaps to enabled targets within reach: %s', (_, geometry, [x, y], targets, expected) => {
  expect(findNearestPoint(geometry, { x: x!, y: y! }, 2, { ...allTargets, ...targets })).toEqual(expected)
})

it('the pointer snaps while the snapping key is held', async () => {
  const container = document.createElement('div')
  container.style.cssText = 'width: 400px; height: 300px'
  document.body.append(container)
  const map = new CorvaneMap(container, { center: [0, 0], zoom: 3 })
  map.addLayer(new OpenStreetMapLayer({ tileServers: ['data:image/png;base64,'] }))
  const layer = new GraphicsLayer()
  layer.add(new Graphic(new Point(0, 0)))
  map.addLayer(layer)
  const snapping = map.enableSnapping({ snapKey: 'Control' })
  snapping._setUpSnapping()
  const surface = map.root.querySelector('.corvane-map-surface')!
  await userEvent.hover(surface, { position: { x: 205, y: 153 } })
  expect(snapping._snappingPoint).toBeNull()
  await userEvent.keyboard('{Control>}')
  expect(snapping._snappingPoint).toMatchObject({ x: expect.closeTo(0), y: expect.closeTo(0) })
  await userEvent.keyboard('{/Control}')
  expect(snapping._snappingPoint).toBeNull()
  map.destroy()
  expect(map.snappingManager).toBeNull()
  container.remove()
})
