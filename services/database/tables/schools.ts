import { coded, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { centerOf, createLots, createPersonName, Random } from '../town'

const kinds = { primary: 'Elementary School', middle: 'Middle School', high: 'High School' }
const names =
  'Antelope,Bluestem,Clinton,Cottonwood,Eastridge,Goldenrod,Hawthorne,Meadowlark,Millpond,Northgate,Oakhill,Prairie View,Rosebud,Salt Creek,Sandhills,Southgate,Sunflower,Westfield'.split(
    ',',
  )

const table: Table = {
  name: 'schools',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    text('NAME', 'Name', 60),
    text('KIND', 'Type', 10, { domain: coded('SchoolKind', kinds) }),
    smallInteger('PUPILS', 'Students'),
    text('HEAD', 'Principal', 80),
    text('ADDRESS', 'Address', 80),
    text('PHONE', 'Phone', 20),
  ],
  *records() {
    const random = new Random(211)
    const lots = createLots().filter(({ zone }) => zone.startsWith('R'))
    for (const [index, name] of names.entries()) {
      const kind = (['primary', 'middle', 'primary', 'high'] as const)[index % 4]
      const lot = random.pick(lots)
      yield {
        geometry: { type: 'Point', coordinates: centerOf(lot) },
        attributes: {
          NAME: `${name} ${kinds[kind]}`,
          KIND: kind,
          PUPILS: random.integer(180, 1400),
          HEAD: createPersonName(random),
          ADDRESS: lot.address,
          PHONE: `402-555-02${index + 10}`,
        },
      }
    }
  },
}
export default table
