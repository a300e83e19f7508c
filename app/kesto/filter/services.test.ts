import { expect, inject, test } from 'vitest'
import FilterUtils, { type FieldDescription } from '../filterUtils'
import shared from '../shared/utils'
import type { FieldKind, FilterPart, FilterValue } from './FilterObject'
import { operatorsByKind } from './operators'

type Attributes = Record<string, string | number | null>

const layerUrls = [
  '/server/rest/services/Planning/LandAndBuildings/FeatureServer/8',
  '/server/rest/services/Transportation/Traffic/MapServer/1',
  '/demo/server/rest/services/CitizenRequests/FeatureServer/0',
].map((path) => inject('services') + path)

/** Characters and words with a special meaning in clauses. */
const oddTexts = ["O'Brien", "x' OR 1=1 --", 'a AND b', 'Łódź 東京', 'ST_', '%e%', '\\', '"', '{0}', '😀']

async function request<T>(url: string, parameters: Record<string, string> = {}): Promise<T> {
  const response = await (
    await fetch(url, { method: 'POST', body: new URLSearchParams({ f: 'json', ...parameters }) })
  ).json()
  if (response.error) throw new Error(`${response.error.message} (${parameters['where']})`)
  return response as T
}

async function readRecords(url: string, where: string): Promise<Attributes[]> {
  const records: Attributes[] = []
  for (;;) {
    const { features, exceededTransferLimit } = await request<{
      features: { attributes: Attributes }[]
      exceededTransferLimit?: boolean
    }>(`${url}/query`, {
      where,
      outFields: '*',
      returnGeometry: 'false',
      orderByFields: 'OBJECTID',
      resultOffset: String(records.length),
    })
    records.push(...features.map(({ attributes }) => attributes))
    if (!exceededTransferLimit) return records
  }
}

/** Values that some records have, values between these, and values that no record has. */
function valuesFor(
  kind: FieldKind,
  operator: string,
  existingValues: unknown[],
  otherFieldName: string,
): FilterValue[] {
  if (/Blank$/.test(operator)) return [{ value: null }]
  const first = existingValues[0] as string
  const second = (existingValues.find((value) => value !== first) ?? first) as string
  if (kind === 'string') {
    const parts = [first, first.slice(0, 3).toLowerCase(), first.slice(-3), ...oddTexts]
    const values: FilterValue[] = parts.map((value) => ({ value }))
    const isExact = /Is(Not)?$/.test(operator)
    return isExact
      ? [...values, { type: 'field', value: otherFieldName }, { type: 'unique', value: second }]
      : values
  }
  const day = (time: unknown) => new Date(time as number).toDateString()
  const [low, high] = [first, second].map(Number).sort((a, b) => a - b) as [number, number]
  if (/Between$/.test(operator))
    return kind === 'date' ? [{ value1: day(low), value2: day(high) }] : [{ value1: low, value2: high }]
  const field: FilterValue = { type: 'field', value: otherFieldName }
  if (kind === 'date') return [{ value: day(low) }, { value: 'Sun Mar 09 2025' }, field]
  return [{ value: low }, { value: -0.5 }, { value: 1e21 }, { type: 'unique', value: high }, field]
}

/** Whether a record matches the filter, determined without a clause. */
function matches({ fieldObj, operator, valueObj, caseSensitive }: FilterPart, record: Attributes): boolean {
  const actual = record[fieldObj.name]!
  const [, name] = /Operator(.+)/.exec(operator)!
  if (name === 'IsBlank') return actual === null
  if (actual === null) return false
  if (name === 'IsNotBlank') return true
  const { type, value, value1, value2 } = valueObj
  const startOf = (day: unknown, shift = 0) => {
    const date = new Date(day as string)
    return date.setDate(date.getDate() + shift)
  }
  const isDay = fieldObj.shortType === 'date' && type !== 'field'
  const expected = (type === 'field' ? record[value as string] : value) as string | number | null
  if (expected === null) return false
  const isLike = (pattern: string) => {
    const source = pattern
      .replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
      .replaceAll('%', '.*')
      .replaceAll('_', '.')
    return new RegExp(`^${source}$`, caseSensitive ? 'su' : 'sui').test(String(actual))
  }
  const isWithin = (from: unknown, to: unknown) =>
    isDay
      ? (actual as number) >= startOf(from) && (actual as number) < startOf(to, 1)
      : (actual as number) >= Number(from) && (actual as number) <= Number(to)
  const tests: Record<string, () => boolean> = {
    Is: () => actual === expected,
    IsNot: () => actual !== expected,
    StartsWith: () => isLike(`${expected}%`),
    EndsWith: () => isLike(`%${expected}`),
    Contains: () => isLike(`%${expected}%`),
    DoesNotContain: () => !isLike(`%${expected}%`),
    IsAtLeast: () => actual >= expected,
    IsLessThan: () => actual < expected,
    IsAtMost: () => actual <= expected,
    IsGreaterThan: () => actual > expected,
    IsBetween: () => isWithin(value1, value2),
    IsNotBetween: () => !isWithin(value1, value2),
    IsOn: () => (isDay ? isWithin(value, value) : actual === expected),
    IsNotOn: () => (isDay ? !isWithin(value, value) : actual !== expected),
    IsBefore: () => actual < (isDay ? startOf(value) : expected),
    IsAfter: () => (isDay ? Number(actual) >= startOf(value, 1) : actual > expected),
  }
  return tests[name!]!()
}

test.each(layerUrls)(
  '%s returns the right records for each comparison',
  async (url) => {
    const { fields } = await request<{ fields: FieldDescription[] }>(url)
    // Other tests add and delete citizen requests, but not the first ones.
    const stableWhere = url.includes('Requests') ? 'OBJECTID <= 400' : '1=1'
    const records = await readRecords(url, stableWhere)
    const filters = new FilterUtils()
    filters.isHosted = shared.isHostedService(url)
    expect(filters.isHosted).toBe(url.includes('/demo/'))
    filters.setFieldsStoreByFieldInfos(fields)

    const parts = Object.entries(operatorsByKind).flatMap(([kind, operators]) => {
      const all = filters.fieldsStore!.filter(({ shortType }) => shortType === kind)
      return all.slice(0, 2).flatMap((field, index) => {
        const existingValues = records.map((record) => record[field.name]).filter((value) => value !== null)
        const other = all[(index + 1) % all.length]!
        return operators.flatMap((operator) =>
          valuesFor(kind as FieldKind, operator, existingValues, other.name).flatMap((valueObj) =>
            (kind === 'string' ? [false, true] : [false]).map(
              (caseSensitive): FilterPart => ({ fieldObj: field, operator, valueObj, caseSensitive }),
            ),
          ),
        )
      })
    })
    const counts = await Promise.all(
      parts.map(async (part) => {
        const where = filters.getExprByFilterObj({ logicalOperator: 'AND', parts: [part] })!
        const { count } = await request<{ count: number }>(`${url}/query`, {
          where: `(${where}) AND ${stableWhere}`,
          returnCountOnly: 'true',
        })
        return `${where}: ${count}`
      }),
    )
    expect(counts).toEqual(
      parts.map((part, index) => {
        const where = counts[index]!.replace(/: \d+$/, '')
        return `${where}: ${records.filter((record) => matches(part, record)).length}`
      }),
    )
  },
  120_000,
)
