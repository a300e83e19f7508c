import { expect, test } from 'vitest'
import { clauses, fields, records, refused, refusedByTypes, typedClauses } from './clauses.fixture'
import readWhere from './readWhere'
import UnreadableClause from './UnreadableClause'

const find = (clause: string, knownFields?: typeof fields) =>
  records
    .filter(readWhere(clause, knownFields))
    .map(({ ID }) => ID)
    .join('')

test.each([...clauses, ...typedClauses])('%s finds the records %s', (clause, found) => {
  expect(find(clause, fields)).toBe(found)
})

test.each(clauses)('%s finds the records %s even if the fields are unknown', (clause, found) => {
  expect(find(clause)).toBe(found)
})

test.each([...refused, ...refusedByTypes])('the clause $0 is refused', (clause) => {
  expect(() => readWhere(clause, fields)).toThrow(UnreadableClause)
})
