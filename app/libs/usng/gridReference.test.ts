import proj4 from 'proj4'
import { expect, it } from 'vitest'
import gridReference from './gridReference'

it.each([
  ['in Washington, D.C.', -77.0365, 38.8977, '18S UJ 23394 07395'],
  ['in a zone with a single-digit number', -157.8583, 21.3069, '04Q FJ'],
  ['in the wide zone of western Norway', 5.3221, 60.3913, '32V KN'],
  ['in the wide zones of Svalbard', 15.6356, 78.2232, '33X WG'],
  ['beyond the date line', 185, -17, '01K GB'],
  ['at the north pole', 30, 90, 'Z AH 00000 00000'],
  ['at the south pole', 0, -90, 'B AN 00000 00000'],
  ['on the edge of the north polar area', 0, 84, 'Z AA 00000 33272'],
])('returns the reference of a location %s', (_, longitude, latitude, text) => {
  expect(gridReference(longitude, latitude).join(' ')).toContain(text)
})

it("matches another library's projection in the polar areas", () => {
  for (const latitude of [84, 88.1, -80.1, -85.3, -89.9])
    for (const longitude of [-170, -91, -0.1, 12, 100, 179]) {
      const side = latitude > 0 ? 90 : -90
      const polar = `+proj=stere +lat_0=${side} +k=0.994 +x_0=2000000 +y_0=2000000 +datum=WGS84`
      const [east, north] = proj4(polar).forward([longitude, latitude])
      const [, , x, y] = gridReference(longitude, latitude)
      expect(Math.abs(Number(x) + 0.5 - (east! % 100_000)), `${longitude} ${latitude}`).toBeLessThan(0.6)
      expect(Math.abs(Number(y) + 0.5 - (north! % 100_000)), `${longitude} ${latitude}`).toBeLessThan(0.6)
    }
})
