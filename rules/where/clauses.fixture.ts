const field = <T extends string>(name: string, type: T) => ({
  name,
  alias: name,
  type: `corvaneFieldType${type}` as const,
})
const day = 86_400_000
const twoDaysAgo = Math.floor(Date.now() / day) * day - 2 * day

export const fields = [
  field('ID', 'OID'),
  field('NAME', 'String'),
  field('N', 'Integer'),
  field('X', 'Double'),
  field('S', 'Single'),
  field('D', 'Date'),
  field('G', 'GlobalID'),
  field('IN', 'SmallInteger'),
]

/** Records as services return them. */
export const records: Record<string, string | number | null>[] = (
  [
    ['Ohio', 5, 2.5, 0.1, Date.UTC(2020, 0, 5), '{0F9E1AD2-9B1C-4C6B-8A01-0123456789AB}', 1],
    ["O'Brien", -3, 0, 1.5, Date.UTC(2020, 0, 4), '{0F9E1AD2-9B1C-4C6B-8A01-0123456789AC}', 0],
    ['Große Straße 50%', 2_147_483_647, 1e15, -0.7, Date.UTC(2999, 11, 31, 12, 30, 0, 500), null, 2],
    ['a_b\\c', 0, -1.25, 0, twoDaysAgo, null, null],
    ['007', 7, 7, 7, Date.parse('0001-01-01'), null, 7],
    ['', 2, 0.3, null, Date.UTC(1969, 6, 20, 20, 17, 40), null, 7],
    [null, null, null, null, null, null, null],
  ] as const
).map((values, index) =>
  Object.fromEntries(fields.map(({ name }, column) => [name, column ? values[column - 1]! : index + 1])),
)

/** Clauses, and the IDs of the records that match each one. */
export const clauses: [clause: string, found: string][] = [
  ['', '1234567'],
  ['1=1', '1234567'],
  ['1=0 OR NULL = NULL', ''],
  // Names
  ['town.trees.N = 5', '1'],
  ['n = 5 AND "n" = 5 AND "Town.N" = 5', '1'],
  ['"IN" IN (1, 2)', '13'],
  // Numbers
  ['N = +5', '1'],
  ['N = -+-5', '1'],
  ['N = - - 5 OR N = -(3)', '12'],
  ["N > '4' AND N < 1e3", '15'],
  ['N / 2 = 2.5', '1'],
  ['5 / 2 = N / 2 AND 10 / N > 1', '1'],
  ['N * N > 40', '35'],
  ['N + 1 > 2147483647', '3'],
  ['(N + 3) / 2 = 4', '1'],
  ['1 - N - 1 = -5', '1'],
  ['X = 2.5 OR X = .3', '16'],
  ['X > 0 AND X < N', '16'],
  ['S = 0.1 OR S < -.6', '13'],
  ['N BETWEEN 0 AND 5', '146'],
  ['N NOT BETWEEN 0 AND 5', '235'],
  ['5 BETWEEN N AND X', ''],
  ['4 BETWEEN X AND N', '1'],
  ['0 < N', '1356'],
  // Null
  ['N IS NULL', '7'],
  ['NAME IS NOT NULL AND N IS NOT NULL', '123456'],
  ['NOT (N = 5)', '23456'],
  ['N <> 5 OR N = 5', '123456'],
  ['N = NULL OR NOT N = NULL', ''],
  ['N + NULL IS NULL', '1234567'],
  ['10 / N IS NULL', '47'],
  ['N IN (5, NULL)', '1'],
  ['N NOT IN (5, NULL)', ''],
  ['N NOT IN (5, 7)', '2346'],
  ['NOT (S > 1 AND N = 5)', '123456'],
  ['NULL IN (1, 2) OR N = 5', '1'],
  ["NULL || 'a' IS NULL AND NULL IS NULL", '1234567'],
  // Text
  ["NAME = 'Ohio'", '1'],
  ["NAME = 'ohio'", ''],
  ["NAME = N'O''Brien'", '2'],
  ["NAME = ''", '6'],
  ["NAME < 'a'", '12356'],
  ["NAME >= 'O' AND 'Oz' > NAME", '12'],
  ['NAME = 7', ''],
  ["NAME IN (7, '007')", '5'],
  ["UPPER(NAME) = 'OHIO' OR LOWER(NAME) = 'ohio'", '1'],
  ["UPPER(NAME) LIKE UPPER('%straße%')", '3'],
  ["UPPER(NAME) LIKE '%STRASSE%'", '3'],
  ["NAME || N = 'Ohio5'", '1'],
  ["NAME || '|' || N || '|' || X = 'Ohio|5|2.5'", '1'],
  ["'Ohio' || 5 = NAME || N", '1'],
  // Patterns
  ["NAME LIKE 'O%'", '12'],
  ["NAME LIKE '%'", '123456'],
  ["NAME LIKE '_____'", '4'],
  ["NAME LIKE '____'", '1'],
  ["NAME LIKE '%O%i%'", '12'],
  ["NAME LIKE '%i%i%'", ''],
  ["NAME LIKE 'a_b_c'", '4'],
  ["NAME LIKE '%!_%' ESCAPE '!'", '4'],
  ["NAME LIKE '%50|%' ESCAPE '|'", '3'],
  ["NAME LIKE 'a_b\\c'", '4'],
  ["NAME LIKE '%.%' OR NAME LIKE '^%'", ''],
  ["NAME NOT LIKE '%o%'", '2456'],
  ["N LIKE '%5'", '1'],
  ["NAME LIKE '%' || '7'", '5'],
  ["NAME LIKE NAME || '%'", '123456'],
  ['NAME LIKE NULL', ''],
  ["'50%!' LIKE '50!%!!' ESCAPE '!' AND N = 5", '1'],
  // Dates
  ['D < CURRENT_TIMESTAMP', '12456'],
  ['D > CURRENT_TIMESTAMP - 7 AND D < CURRENT_DATE', '4'],
  ['D = CURRENT_DATE - 2', '4'],
  ["D > '2020-1-4'", '134'],
  ["D = '2020-01-05' OR D = '1/4/2020 00:00'", '12'],
  ["D = date '2020-01-05' OR D = TIMESTAMP '1969-07-20T20:17:40Z'", '16'],
  ["D = '2999-12-31 12:30:00.5'", '3'],
  ["D <= date '0001-01-01'", '5'],
  ["D BETWEEN timestamp '2020-01-04 00:00:00' AND timestamp '2020-01-04 23:59:59'", '2'],
  ["D IN ('2020-1-4', '2020-1-5 00:00:00')", '12'],
  ["date '2020-01-05' - 7 < date '2019-12-30' AND N = 5", '1'],
  ["date '2020-03-01' - date '2020-02-01' = 29 AND N = 5", '1'],
  ["D - date '2020-01-01' = 4", '1'],
]

/** Clauses that only work if the types of the fields are known. */
export const typedClauses: typeof clauses = [
  ["D + 1 = date '2020-01-05'", '2'],
  ['CURRENT_TIMESTAMP - D BETWEEN 2 AND 3', '4'],
  ['D - 0.5 > CURRENT_DATE', '3'],
  ["'on ' || D = 'on 2020-01-05 00:00:00'", '1'],
  ["D LIKE '%:00.5'", '3'],
  ["D LIKE '2020-%' AND D LIKE '%00'", '12'],
  ["G = '0f9e1ad2-9b1c-4c6b-8a01-0123456789ab'", '1'],
  ["G IN ('{0F9E1AD2-9B1C-4C6B-8A01-0123456789AC}', 'none')", '2'],
  ["G <> 'none'", '12'],
  ["G LIKE '%ab'", '1'],
]

export const refused = [
  "NAME = 'x",
  'N >',
  'N',
  'N = 1; DROP',
  '(N = 1',
  'N = 1)',
  "N = 1 -- and 'so' on",
  'N = 5 = 5',
  'sleep(1) = 1',
  'N IN ()',
  'N NOT = 5',
  "NAME LIKE 'a' ESCAPE 'ab'",
  "D > date '2020-02-30'",
  "D > date 'today'",
  "N < -date '2020-01-01'",
  `NAME LIKE '${'%a'.repeat(600)}'`,
  `${'('.repeat(101)}1=1${')'.repeat(101)}`,
  `N = 1${' + 1'.repeat(1001)}`,
  `N = 1${' OR N = 1'.repeat(10_000)}`,
  `${'('.repeat(20)}N${`${' + 1'.repeat(100)})`.repeat(20)} > 1`,
  `N${' + 1'.repeat(900)} IN (N${', N'.repeat(900)})`,
]

/** Clauses that are only refused if the types of the fields are known. */
export const refusedByTypes = ["N = 'many'", "D > '2020-13-01'", 'D = N', 'NAME = N', '-NAME = 1']
