/*
 * Checks the decimals on both sides of several scale limits, the wrapping of longitudes and the
 * rounding of seconds.
 */
import { expect, it } from 'vitest'
import Point from '../../geometry/Point'
import formatCoordinates from './formatCoordinates'

it.each([
  ['corvaneDecimalDegrees', 500, '-0.500000', '51.250000'],
  ['corvaneDecimalDegrees', 499.9, '-0.5000000', '51.2500000'],
  ['corvaneDecimalDegrees', 4, '-0.500000000', '51.250000000'],
  ['corvaneDegreeMinuteSeconds', 90_000, `-0°30'0"`, `51°15'0"`],
  ['corvaneDegreeMinuteSeconds', 90.1, `-0°30'0.000"`, `51°15'0.000"`],
  ['corvaneDegreeMinuteSeconds', 90, `-0°30'0.0000"`, `51°15'0.0000"`],
])('formats %s with decimals that suit a scale of 1:%d', (format, scale, longitude, latitude) => {
  expect(formatCoordinates(new Point(-0.5, 51.25, 4326), format, scale)).toEqual([longitude, latitude])
  // 359.5° is the same meridian as -0.5°, so the text must not differ.
  expect(formatCoordinates(new Point(359.5, 51.25, 4326), format, scale)[0]).toBe(longitude)
})

it('sixty seconds become a minute', () => {
  // The longitude is 0°59'59.7", which rounds to 60 seconds and must carry into 1°. The latitude
  // rounds to zero and must lose its minus sign.
  const point = new Point(1 - 0.3 / 3600, -0.1 / 3600, 4326)
  expect(formatCoordinates(point, 'corvaneDegreeMinuteSeconds', 1e6)).toEqual([`1°0'0"`, `0°0'0"`])
})
