import { objectId, text } from '../fields'
import type Table from '../Table'
import { centerOf, createLots, createPersonName, Random } from '../town'

const specialties = [
  'General practice',
  'Pediatrics',
  'Dentistry',
  'Eye care',
  'General practice',
  'Cardiology',
]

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
    const random = new Random(223)
    const lots = createLots().filter(({ zone }) => zone !== 'I-1' && zone !== 'R-2')
    for (let index = 0; index < 30; index++) {
      const lot = random.pick(lots)
      yield {
        geometry: { type: 'Point', coordinates: centerOf(lot) },
        attributes: {
          DOCTOR: `Dr. ${createPersonName(random)}`,
          FIELD: specialties[index % specialties.length],
          HOURS: `Monday to Friday, ${random.integer(7, 9)} am to ${random.integer(4, 7)} pm`,
          ADDRESS: lot.address,
          PHONE: `402-555-03${index + 10}`,
        },
      }
    }
  },
}
export default table
