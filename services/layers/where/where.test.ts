import { expect, inject, test } from 'vitest'

const services = `${inject('services')}/server/rest/services`
const states = `${services}/UnitedStates/MapServer/0/query`
const collisions = `${services}/Transportation/Traffic/MapServer/0/query`
const inspections = `${services}/Planning/LandAndBuildings/MapServer/8/query`

async function query(url: string, where: string, options = {}) {
  const body = new URLSearchParams({ f: 'json', where, returnGeometry: 'false', ...options })
  return (await fetch(url, { method: 'POST', body })).json() as Promise<{
    count: number
    error?: { code: number }
    features: { attributes: { NAME: string } }[]
  }>
}

test.each([
  ["NAME = 'Ohio'", 'Ohio'],
  ["name=N'Ohio'", 'Ohio'],
  ["NAME = 'ohio'", ''],
  ["UPPER(NAME) LIKE UPPER('%north c%')", 'North Carolina'],
  ["upper(NAME) like upper(N'new%') AND NOT (FIPS = '36')", 'New Hampshire, New Jersey, New Mexico'],
  ["NAME LIKE 'I%' AND NAME NOT LIKE '%na%' AND LOWER(NAME) <> 'iowa'", 'Idaho, Illinois'],
  ["NAME LIKE '_owa' OR NAME LIKE 'O|%io' ESCAPE '|'", 'Iowa'],
  ["NAME LIKE 'O\\hio'", ''],
  ["(NAME = 'Ohio') OR ((FIPS = '19') AND (TOWNS > 10))", 'Iowa, Ohio'],
  ["NAME = 'Ohio' OR NAME = 'Iowa' AND 1=0", 'Ohio'],
  ["NAME IN ('Ohio', N'Iowa', 'O''Hio') AND NAME NOT IN ('Iowa')", 'Ohio'],
  ['AREA_KM2 BETWEEN 2500 AND 7000 AND TOWNS IS NOT NULL', 'Delaware, Rhode Island'],
  ['AREA_KM2 NOT BETWEEN 0 AND 600000 AND ABBREVIATION IS NOT NULL', 'Alaska, Texas'],
  ['TOWN_POPULATION / AREA_KM2 > 1000', 'District of Columbia'],
  ['AREA_KM2 > -1 * (2 - 3) * 1.4e6', 'Alaska'],
  ['TOWNS > TOWN_POPULATION', ''],
  ["TOWNS > '1050'", 'California'],
  ['states.NAME = \'Ohio\' AND "FIPS" = 39', 'Ohio'],
  ["NAME = 'Ohio'' OR 1=1 --'", ''],
])('%s finds "%s"', async (where, names) => {
  const { features, error } = await query(states, where, { outFields: 'NAME', orderByFields: 'NAME' })
  expect(error).toBeUndefined()
  expect(features.map(({ attributes }) => attributes.NAME).join(', ')).toBe(names)
})

test('clauses can contain dates and times in every format that clients send', async () => {
  const count = async (where: string) => (await query(collisions, where, { returnCountOnly: 'true' })).count
  const day = await count(
    "HAPPENED BETWEEN timestamp '2025-05-03 00:00:00' AND timestamp '2025-05-04 00:00:00'",
  )
  expect(day).toBeGreaterThan(0)
  expect(await count("HAPPENED BETWEEN '2025-05-03 00:00:00' AND '2025-05-04 00:00:00'")).toBe(day)
  expect(await count("HAPPENED >= date '2025-05-03' AND HAPPENED <= DATE '2025-05-04'")).toBe(day)
  const all = await count('1=1')
  expect(await count("HAPPENED NOT BETWEEN timestamp '2025-05-03' AND timestamp '2025-05-04'")).toBe(
    all - day,
  )
  expect(await count('HAPPENED < CURRENT_TIMESTAMP AND HAPPENED > CURRENT_TIMESTAMP - 100000')).toBe(all)
  expect(await count('')).toBe(all)
})

test('an empty value matches only IS NULL', async () => {
  const count = async (where: string) => (await query(inspections, where, { returnCountOnly: 'true' })).count
  const [all, empty, some] = [await count('1=1'), await count('NOTE IS NULL'), await count("NOTE <> 'x'")]
  expect(empty).toBeGreaterThan(0)
  expect(empty + some).toBe(all)
})

test.each([
  'NOPE = 1',
  "NAME = 'Ohio",
  'NAME =',
  'NAME',
  '1',
  "NAME = 'Ohio'; DROP TABLE states",
  "NAME = 'Ohio' --",
  "NAME = 'Ohio' /* */",
  'pg_sleep(10) = 1',
  '(SELECT 1) = 1',
  "NAME = 'Ohio' UNION SELECT 1",
  "TOWNS = 'many'",
  'TOWNS LIKE',
  'NAME BETWEEN 1',
  'NAME IN ()',
  '(NAME = 1',
  'NAME = 1)',
  'shape IS NULL',
])('%s is refused', async (where) => {
  expect(await query(states, where)).toMatchObject({ error: { code: 400 } })
})

test("long lists and chains are accepted, but deeply nested clauses aren't", async () => {
  const nested = `${'('.repeat(5000)}1=1${')'.repeat(5000)}`
  expect(await query(states, nested)).toMatchObject({ error: { code: 400 } })
  const list = Array.from({ length: 70_000 }, (_, index) => index).join(',')
  expect(await query(states, `OBJECTID IN (${list})`, { returnCountOnly: 'true' })).toEqual({ count: 56 })
  const chain = Array.from({ length: 2000 }, (_, index) => `OBJECTID = ${index}`).join(' OR ')
  expect(await query(states, chain, { returnCountOnly: 'true' })).toEqual({ count: 56 })
})
