import { expect, it } from 'vitest'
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

it('has the halves of an island on both sides of the date line as one, beside what is drawn there', () => {
  const stored = normalize(island) as Polygon
  expect(stored.rings).toHaveLength(2)
  // Services may round what they hand out.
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
