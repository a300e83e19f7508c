import { expect, test } from 'vitest'
import spanOf from './spanOf'

const both = { startTimeField: 'FROM', endTimeField: 'TO' }
test.each([
  ['begun and ended', both, { FROM: 1, TO: 2 }, [1, 2]],
  ['going on', both, { FROM: 1 }, [1, Infinity]],
  ['known by its end alone', both, { TO: 2 }, [2, 2]],
  ['without a time', both, {}, [undefined, Infinity]],
  ['a moment', { startTimeField: 'FROM' }, { FROM: 1, TO: 2 }, [1, 1]],
  ['a moment that ends something', { endTimeField: 'TO' }, { FROM: 1, TO: 2 }, [2, 2]],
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
