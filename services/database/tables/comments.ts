import { date, globalId, integer, objectId, text } from '../fields'
import type Table from '../Table'
import { createPersonName, Random } from '../town'

const texts = [
  'I saw this, too',
  'Crew was here this morning',
  'Still not fixed',
  'Thank you!',
  'It’s getting worse',
]

const table: Table = {
  name: 'comments',
  fields: [
    objectId,
    globalId,
    integer('REQUEST_ID', 'Request'),
    text('AUTHOR', 'Author', 80),
    text('COMMENT', 'Comment', 500),
    date('WRITTEN', 'Written on'),
  ],
  *records() {
    const random = new Random(73)
    for (let request = 1; request <= 400; request++) {
      for (let i = random.integer(0, 5) - 2; i > 0; i--) {
        yield {
          attributes: {
            REQUEST_ID: request,
            AUTHOR: createPersonName(random),
            COMMENT: random.pick(texts),
            WRITTEN: Date.UTC(2026, 0, random.integer(1, 28), random.integer(12, 23), random.integer(0, 59)),
          },
        }
      }
    }
  },
}
export default table
