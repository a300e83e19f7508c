import { objectId, text } from '../fields'
import type Table from '../Table'
import { Chance, lots, middleOf, person } from '../town'

const fields = ['General practice', 'Pediatrics', 'Dentistry', 'Eye care', 'General practice', 'Cardiology']

const table: Table = {
  name: 'clinics',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    text('DOCTOR', 'Doctor', 80),
    text('FIELD', 'Specialty', 40),
    text('HOURS', 'Hours', 60),
    text('ADDRESS', 'Address', 80),
    text('PHONE', 'Phone', 20),
  ],
  *records() {
    const chance = new Chance(223)
    const houses = lots().filter(({ zone }) => zone !== 'I-1' && zone !== 'R-2')
    for (let index = 0; index < 30; index++) {
      const lot = chance.pick(houses)
      yield {
        geometry: { type: 'Point', coordinates: middleOf(lot) },
        attributes: {
          DOCTOR: `Dr. ${person(chance)}`,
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
