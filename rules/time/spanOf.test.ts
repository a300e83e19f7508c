import { expect, test } from 'vitest'
import spanOf from './spanOf'

const both = { startTimeField: 'FROM', endTimeField: 'TO' }
test.each([
  ['with a start and an end', both, { FROM: 1, TO: 2 }, [1, 2]],
  ['with a start, but no end', both, { FROM: 1 }, [1, Infinity]],
  ['with an end, but no start', both, { TO: 2 }, [2, 2]],
  ['with neither', both, {}, [undefined, Infinity]],
  ['in a layer with only a start field', { startTimeField: 'FROM' }, { FROM: 1, TO: 2 }, [1, 1]],
  ['in a layer with only an end field', { endTimeField: 'TO' }, { FROM: 1, TO: 2 }, [2, 2]],
])('the time span of a record: %s', (_, fields, record: Record<string, number>, span) => {
  const found = spanOf<number | undefined>(
    fields,
    (field) => record[field],
    (one, other) => one ?? other,
    Infinity,
  )
  expect(found).toEqual(span)
})

test('the time span can be written as SQL', () => {
  const coalesce = (one: string, other: string) => `coalesce(${one}, ${other})`
  expect(spanOf(both, (field) => `"${field}"`, coalesce, "'infinity'")).toEqual([
    'coalesce("FROM", "TO")',
    `coalesce("TO", 'infinity')`,
  ])
})
