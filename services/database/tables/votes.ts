import { date, integer, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { Random } from '../town'
import { districts } from './districts'

const parties = ['Citizens for Lincoln', 'Green Prairie', 'Homes First', 'Main Street', 'Free List']
const elections = [Date.UTC(2021, 4, 4, 17), Date.UTC(2023, 4, 2, 17), Date.UTC(2025, 4, 6, 17)]

const table: Table = {
  name: 'votes',
  fields: [
    objectId,
    smallInteger('DISTRICT_NO', 'District number'),
    date('ELECTION', 'Election day'),
    text('LIST', 'List', 40),
    integer('VOTES', 'Votes'),
    smallInteger('TURNOUT', 'Turnout (%)'),
  ],
  *records() {
    const random = new Random(139)
    for (const { number, residents } of districts) {
      for (const day of elections) {
        const turnout = random.integer(38, 71)
        const voters = (residents * 0.72 * turnout) / 100
        const shares = parties.map((_, index) => random.between(0.4, 1.6) / (1 + index * 0.25))
        const total = shares.reduce((sum, share) => sum + share, 0)
        for (const [index, party] of parties.entries()) {
          const votes = Math.round((voters * shares[index]) / total)
          yield {
            attributes: { DISTRICT_NO: number, ELECTION: day, LIST: party, VOTES: votes, TURNOUT: turnout },
          }
        }
      }
    }
  },
}
export default table
