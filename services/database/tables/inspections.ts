import { coded, date, decimal, integer, objectId, text } from '../fields'
import type Table from '../Table'
import { createPersonName, Random } from '../town'
import { createBuildings } from './buildings'

const notes = [
  '',
  '',
  'Loose railing on the second floor',
  'Owner was not present',
  'Exit sign missing',
  'New wiring',
]

const table: Table = {
  name: 'inspections',
  fields: [
    objectId,
    integer('BUILDING_NO', 'Building number'),
    text('KIND', 'Type', 12, {
      domain: coded('InspectionKind', {
        fire: 'Fire safety',
        electric: 'Electrical',
        structure: 'Structure',
        plumbing: 'Plumbing',
      }),
    }),
    text('RESULT', 'Result', 12, {
      domain: coded('InspectionResult', {
        passed: 'Passed',
        remarks: 'Passed with notes',
        failed: 'Failed',
      }),
    }),
    text('INSPECTOR', 'Inspector', 80),
    date('INSPECTED', 'Inspected on'),
    decimal('FEE', 'Fee ($)'),
    text('NOTE', 'Note', 250),
  ],
  *records() {
    const random = new Random(53)
    const inspectors = Array.from({ length: 8 }, () => createPersonName(random))
    for (const { number } of createBuildings()) {
      const count = random.next() < 0.4 ? random.integer(1, 4) : 0
      for (let i = 0; i < count; i++) {
        yield {
          attributes: {
            BUILDING_NO: number,
            KIND: random.pick(['fire', 'electric', 'structure', 'plumbing']),
            RESULT: random.pick(['passed', 'passed', 'passed', 'remarks', 'failed'], 0.9),
            INSPECTOR: random.pick(inspectors),
            INSPECTED: Date.UTC(
              2022,
              0,
              random.integer(1, 1400),
              random.integer(14, 22),
              random.pick([0, 15, 30, 45]),
            ),
            FEE: random.integer(8, 40) * 5 + 0.5,
            NOTE: random.pick(notes) || null,
          },
        }
      }
    }
  },
}
export default table
