import { expect, it } from 'vitest'
import Extent from './Extent'
import Point from './Point'
import { getGroundScale, getScale } from './scaleUtils'
import { geographicToWebMercator } from './webMercatorUtils'

it.each([
  [0, 1],
  [60, 0.5],
])('web Mercator at latitude %i: the ground has %d of the length that the scale says', (latitude, part) => {
  const { x, y } = geographicToWebMercator(new Point(10, latitude))
  const map = { extent: new Extent(x - 500, y - 300, x + 500, y + 300, 102100), width: 1000 }
  expect(getGroundScale(map) / getScale(map)).toBeCloseTo(part, 2)
})
