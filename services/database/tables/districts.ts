import { integer, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { blockSize, toDegrees } from '../town'

export interface District {
  number: number
  name: string
  councilMember: string
  residents: number
  /** The corners, which are on streets, in blocks east and north of the town's center. */
  corners: [east: number, north: number][]
}

/** The districts cover the whole town, and their borders are streets. */
export const districts: District[] = [
  district('Downtown', 'Clara Reyes', 9_840, '-5,-4 -5,4 5,4 5,-4'),
  district('Haymarket', 'Omar Becker', 7_310, '-12,-9 -12,9 -5,9 -5,-9'),
  district('Mill Town', 'Ruth Kowalski', 2_960, '-20,-9 -20,9 -12,9 -12,-9'),
  district('North Bottoms', 'Peter Lindqvist', 6_480, '-20,9 -20,15 2,15 2,4 -5,4 -5,9'),
  district('Clinton Heights', 'Linh Nguyen', 11_250, '2,4 2,15 20,15 20,2 5,2 5,4'),
  district('East Park', 'Helen Novak', 8_070, '5,-6 5,2 20,2 20,-6'),
  district('South Commons', 'Samuel Okafor', 6_920, '-5,-15 -5,-4 5,-4 5,-6 8,-6 8,-15'),
  district('Lakeview', 'Iris Hansen', 4_530, '8,-15 8,-6 20,-6 20,-15'),
  district('Prairie View', 'Hugo Garcia', 3_790, '-20,-15 -20,-9 -5,-9 -5,-15'),
].map((entry, index) => ({ ...entry, number: index + 1 }))

function district(name: string, councilMember: string, residents: number, corners: string) {
  const pairs = corners.split(' ').map((pair) => pair.split(',').map(Number) as [number, number])
  return { name, councilMember, residents, corners: pairs }
}

const table: Table = {
  name: 'districts',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    smallInteger('DISTRICT_NO', 'District number'),
    text('NAME', 'Name', 40),
    text('COUNCIL', 'Council member', 80),
    integer('RESIDENTS', 'Residents'),
  ],
  *records() {
    for (const { number, name, councilMember, residents, corners } of districts) {
      const ring = [...corners, corners[0]].map(([east, north]) =>
        toDegrees(east * blockSize, north * blockSize),
      )
      yield {
        geometry: { type: 'Polygon', coordinates: [ring] },
        attributes: { DISTRICT_NO: number, NAME: name, COUNCIL: councilMember, RESIDENTS: residents },
      }
    }
  },
}
export default table
