import { expect, test } from 'vitest'
import { findCoordinateColumns, locationIn } from './table'

test.each([
  [['Name', 'XCoordinate', 'ycoordinate'], 'ycoordinate', 'XCoordinate'],
  [['x', 'y', 'Lat', 'Lon'], 'Lat', 'Lon'],
  [['Länge', 'Breite', 'X', 'Y'], 'Y', 'X'],
  [['LONG', 'LONGITUDE', 'LATITUDE'], 'LATITUDE', 'LONGITUDE'],
  [['Longitud', 'X', 'Y'], 'Y', 'X'],
  [['Name', 'Latitude of the hall'], undefined, undefined],
])('in the columns %j, %s is the latitude and %s the longitude', (columns, latitude, longitude) => {
  expect(findCoordinateColumns(columns)).toEqual({ latitude, longitude })
})

test.each([
  ['40.8', '-96.7', { x: -96.7, y: 40.8 }],
  ['52,517', '13,389', { x: 13.389, y: 52.517 }],
  ['', '13', null],
  [undefined, undefined, null],
  ['unknown', '13', null],
  ['91', '13', null],
  ['4520000', '694000', null],
])('latitude %s and longitude %s give the location %j', (lat, lon, location) => {
  expect(locationIn({ lat, lon }, { latitude: 'lat', longitude: 'lon' })).toEqual(location)
})
