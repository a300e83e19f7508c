import { expect, it } from 'vitest'
import SpatialReference from '../SpatialReference'
import besideOf from './besideOf'
import Extent from './Extent'
import { planarArea } from './geometryEngine'
import { normalize } from './normalizeUtils'
import Polygon from './Polygon'
import Polyline from './Polyline'

const edge = Math.PI * 6378137
const reference = { wkid: 102100 }
const island = Polygon.fromExtent(new Extent(edge - 100, 0, edge + 50, 10, reference))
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

it('joins the halves of an island that the date line divides, next to what is drawn there', () => {
  const stored = normalize(island) as Polygon
  expect(stored.rings).toHaveLength(2)
  // Services may round coordinates.
  for (const ring of stored.rings) for (const place of ring) place[0] = Math.round(place[0]! * 1000) / 1000
  for (const [x, west] of [
    [edge - 10, edge - 100],
    [10 - edge, -edge - 100],
  ] as const) {
    const whole = besideOf(stored, lineAt(x))
    expect(whole.rings).toHaveLength(1)
    expect(planarArea(whole)).toBeCloseTo(1500, 0)
    expect(whole.getExtent()!.xmin).toBeCloseTo(west, 2)
  }
  expect(besideOf(island, lineAt(edge))).toBe(island)
})

it('a hole stays inside a polygon that is wider than half the world, wherever a line is drawn', () => {
  const [outline] = Polygon.fromExtent(new Extent(-edge, -1000, edge, 1000, reference)).rings
  const [hole] = Polygon.fromExtent(new Extent(edge - 900, 0, edge - 400, 500, reference)).rings
  const allBut = new Polygon({ rings: [outline!, hole!.toReversed()] })
  allBut.setSpatialReference(new SpatialReference(reference))
  for (const x of [300 - edge, edge - 600, edge + 300]) {
    const whole = besideOf(allBut, lineAt(x))
    expect(planarArea(whole)).toBeCloseTo(planarArea(allBut), -1)
  }
})
