import { objectId, text } from '../fields'
import type Table from '../Table'
import { Chance, lots, middleOf, person } from '../town'

const fields = ['General practice', 'Children', 'Teeth', 'Eyes', 'General practice', 'Heart']

const table: Table = {
  name: 'clinics',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    text('DOCTOR', 'Doctor', 80),
    text('FIELD', 'Field', 40),
    text('HOURS', 'Open', 60),
    text('ADDRESS', 'Address', 80),
    text('PHONE', 'Telephone', 20),
  ],
  *records() {
    const chance = new Chance(223)
    const houses = lots().filter(({ zone }) => zone !== 'I-1' && zone !== 'R-2')
    for (let index = 0; index < 30; index++) {
      const lot = chance.pick(houses)
      yield {
        geometry: { type: 'Point', coordinates: middleOf(lot) },
        attributes: {
          DOCTOR: `Dr ${person(chance)}`,
          FIELD: fields[index % fields.length],
          HOURS: `Monday to Friday, ${chance.whole(7, 9)} am to ${chance.whole(4, 7)} pm`,
          ADDRESS: lot.address,
          PHONE: `402-555-03${index + 10}`,
        },
      }
    }
  },
}
export default table
