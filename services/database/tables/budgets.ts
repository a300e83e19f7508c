import { decimal, objectId, smallInteger } from '../fields'
import type Table from '../Table'
import { Random } from '../town'
import { districts } from './districts'

/** In dollars per resident. */
const purposes = { STREETS: 210, PARKS: 90, SCHOOLS: 330, SAFETY: 160 }

const table: Table = {
  name: 'budgets',
  fields: [
    objectId,
    smallInteger('DISTRICT_NO', 'District number'),
    smallInteger('YEAR', 'Year'),
    decimal('TOTAL', 'Total (million $)'),
    decimal('STREETS', 'Streets (million $)'),
    decimal('PARKS', 'Parks (million $)'),
    decimal('SCHOOLS', 'Schools (million $)'),
    decimal('SAFETY', 'Safety (million $)'),
  ],
  *records() {
    const random = new Random(131)
    for (const { number, residents } of districts) {
      for (let year = 2019; year <= 2025; year++) {
        const growth = 1 + (year - 2019) * 0.035
        const amounts = Object.entries(purposes).map(([purpose, perHead]): [string, number] => [
          purpose,
          inMillions(residents * perHead * growth * random.between(0.75, 1.25)),
        ])
        const total = amounts.reduce((sum, [, amount]) => sum + amount, 0)
        const TOTAL = inMillions(total * 1e6)
        yield { attributes: { DISTRICT_NO: number, YEAR: year, TOTAL, ...Object.fromEntries(amounts) } }
      }
    }
  },
}
export default table

function inMillions(dollars: number): number {
  return Math.round(dollars / 1e4) / 100
}
