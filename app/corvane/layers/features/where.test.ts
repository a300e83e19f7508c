import { expect, it } from 'vitest'
import readWhere from './where'

const row = { NAME: "O'Brien", POP: 1200, NOTE: null, BUILT: Date.UTC(2020, 4, 1), 'A.B': 2 }

it.each([
  ['1=1', true],
  ["name = 'O''Brien'", true],
  ["UPPER(NAME) LIKE N'O''BR%'", true],
  ["NAME LIKE 'O_B%n' AND NOT POP < 1000", true],
  ["NAME LIKE 'O!_B%n' ESCAPE '!' OR NAME LIKE '!%' ESCAPE '!'", false],
  ["'50%!' LIKE '50!%!!' ESCAPE '!' AND POP > 0", true],
  ['POP BETWEEN 1000 AND 1200 AND POP IN (1, 1200)', true],
  ['(POP + 300) / 2 = 750', true],
  ['(POP > 5000 OR (POP < 5000 AND NOTE IS NULL))', true],
  ['POP NOT IN (1200)', false],
  // Nothing can be said of what isn't there.
  ["NOTE <> 'x' OR NOT (NOTE = 'x')", false],
  ["BUILT >= timestamp '2020-05-01 00:00:00' AND BUILT < date '2020-05-02'", true],
  ['"A.B" = 2 AND A.B = -(-2)', true],
])('tells whether %s holds', (clause, holds) => {
  expect(readWhere(clause)(row)).toBe(holds)
})

it.each(["NAME = 'x", 'POP >', 'POP = 1; DROP', '(POP = 1'])('refuses %s', (clause) => {
  expect(() => readWhere(clause)).toThrow(clause)
})
