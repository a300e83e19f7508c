import { expect, it } from 'vitest'
import SpatialReference from '../SpatialReference'
import Extent from './Extent'
import { planarArea } from './geometryEngine'
import moveNextTo from './moveNextTo'
import { normalize } from './normalizeUtils'
import Polygon from './Polygon'
import Polyline from './Polyline'

const dateLine = Math.PI * 6378137
const reference = { wkid: 102100 }
const island = Polygon.fromExtent(new Extent(dateLine - 100, 0, dateLine + 50, 10, reference))
const lineAt = (x: number) =>
  new Polyline({
    paths: [
      [
        [x, -5],
        [x, 15],
      ],
    ],
    spatialReference: reference,
  })

it('joins the halves of an island that is split at the date line, on the side where a line is drawn', () => {
  const stored = normalize(island) as Polygon
  expect(stored.rings).toHaveLength(2)
  // Services may round coordinates.
  for (const ring of stored.rings)
    for (const position of ring) position[0] = Math.round(position[0]! * 1000) / 1000
  for (const [x, west] of [
    [dateLine - 10, dateLine - 100],
    [10 - dateLine, -dateLine - 100],
  ] as const) {
    const joined = moveNextTo(stored, lineAt(x))
    expect(joined.rings).toHaveLength(1)
    expect(planarArea(joined)).toBeCloseTo(1500, 0)
    expect(joined.getExtent()!.xmin).toBeCloseTo(west, 2)
  }
  expect(moveNextTo(island, lineAt(dateLine))).toBe(island)
})

it('a hole stays inside a polygon that is wider than half the world, wherever a line is drawn', () => {
  const [outline] = Polygon.fromExtent(new Extent(-dateLine, -1000, dateLine, 1000, reference)).rings
  const [hole] = Polygon.fromExtent(new Extent(dateLine - 900, 0, dateLine - 400, 500, reference)).rings
  const holed = new Polygon({ rings: [outline!, hole!.toReversed()] })
  holed.setSpatialReference(new SpatialReference(reference))
  for (const x of [300 - dateLine, dateLine - 600, dateLine + 300]) {
    const joined = moveNextTo(holed, lineAt(x))
    expect(planarArea(joined)).toBeCloseTo(planarArea(holed), -1)
  }
})
