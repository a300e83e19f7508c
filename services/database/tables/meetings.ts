import { objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { blockSize, centerOf, createLots } from '../town'
import { districts } from './districts'

/** Where council members meet residents, in blocks east and north of the town's center. */
const meetings: [hall: string, day: string, east: number, north: number][] = [
  ['Old City Hall', 'Monday', 1, 1],
  ['Haymarket Depot', 'Tuesday', -8, 2],
  ['Millers’ Guild House', 'Wednesday', -13, 3],
  ['North Bottoms Library', 'Thursday', -8, 11],
  ['Clinton School', 'Monday', 10, 8],
  ['East Park Pavilion', 'Tuesday', 10, -3],
  ['Commons Community Center', 'Wednesday', 1, -9],
  ['Boathouse', 'Thursday', 12, -9],
  ['Prairie Grange', 'Friday', -11, -11],
]

const table: Table = {
  name: 'meetings',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    smallInteger('DISTRICT_NO', 'District number'),
    text('MEMBER', 'Council member', 80),
    text('PLACE', 'Meeting place', 80),
    text('ADDRESS', 'Address', 80),
    text('HOURS', 'Hours', 60),
    text('PHONE', 'Phone', 20),
  ],
  *records() {
    const lots = createLots()
    for (const [index, [hall, day, east, north]] of meetings.entries()) {
      const { number, councilMember } = districts[index]
      const distanceTo = ({ west, south }: { west: number; south: number }) =>
        Math.hypot(west - east * blockSize, south - north * blockSize)
      const lot = lots.reduce((best, candidate) =>
        distanceTo(candidate) < distanceTo(best) ? candidate : best,
      )
      yield {
        geometry: { type: 'Point', coordinates: centerOf(lot) },
        attributes: {
          DISTRICT_NO: number,
          MEMBER: councilMember,
          PLACE: hall,
          ADDRESS: lot.address,
          HOURS: `Every ${day}, 5 to 7 pm`,
          PHONE: `402-555-01${String(number * 7).padStart(2, '0')}`,
        },
      }
    }
  },
}
export default table
