import type { ServiceEntry } from '../catalog/types'
import type Database from '../database/Database'
import type { GeometryJson } from '../geometry/json'
import { readSpatialReference } from '../geometry/references'
import type Area from '../layers/Area'
import { readArea } from '../layers/Area'
import { readJson } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import { missingValue, reportField } from './fields'

/** The reports that a request is about. */
export interface Filters {
  /** The where clause for the report layers. Empty for all reports. */
  clause: string
  /** If there are any areas, the reports must be in one of them. */
  areas: Area[]
  /** The filters as they appear in responses. */
  applied: object[]
}

interface Entry {
  fieldName?: unknown
  fieldValue?: unknown
}

type FilterGeometry = GeometryJson & { spatialReference?: object }

/** Reads `filtersArray`: lists of conditions of several types, which must all match. */
export default async function readFilters(
  database: Database,
  service: ServiceEntry,
  text: string | undefined,
): Promise<Filters> {
  const clauses: string[] = []
  const areas: Area[] = []
  const applied: object[] = []
  const { filtersArray = [] } = text?.trim()
    ? (readJson<{ filtersArray?: Record<string, Entry[] | undefined>[] }>(text, 'filtersArray') ?? {})
    : {}
  for (const filter of listOf(filtersArray)) {
    const { singleAttributeFilter, listAttributeFilter, rangeAttributeFilter, spatialFilter } = filter
    for (const { fieldName, fieldValue } of listOf(singleAttributeFilter))
      clauses.push(valueCondition(service, fieldName, [fieldValue]))
    for (const { fieldName, fieldValue } of listOf(listAttributeFilter))
      clauses.push(valueCondition(service, fieldName, listOf(fieldValue as unknown[])))
    for (const { fieldName, fieldValue } of listOf(rangeAttributeFilter)) {
      const { minFieldValue, maxFieldValue } = (fieldValue ?? {}) as Record<string, unknown>
      clauses.push(
        `${reportField(service, fieldName).name} BETWEEN ${literal(minFieldValue)} AND ${literal(maxFieldValue)}`,
      )
    }
    for (const geometry of listOf(spatialFilter as FilterGeometry[])) {
      const reference = await readSpatialReference(
        database,
        JSON.stringify(geometry.spatialReference),
        'filtersArray',
      )
      areas.push(await readArea(database, geometry, reference, 0))
    }
    applied.push(describeFilter(filter))
  }
  return { clause: clauses.join(' AND '), areas, applied }
}

function valueCondition(service: ServiceEntry, fieldName: unknown, values: unknown[]): string {
  const { name } = reportField(service, fieldName)
  const present = values.filter((value) => value != null && value !== missingValue)
  const tests = present.length ? [`${name} IN (${present.map(literal).join(', ')})`] : []
  if (present.length < values.length) tests.push(`${name} IS NULL`)
  return `(${tests.join(' OR ')})`
}

/** The clause is parsed and checked against the layer's fields before it reaches the database. */
function literal(value: unknown): string {
  return typeof value === 'number' ? String(value) : `'${String(value ?? '').replaceAll("'", "''")}'`
}

/** The ends of a range have different names in responses than in requests. */
function describeFilter({ rangeAttributeFilter, ...filter }: Record<string, Entry[] | undefined>): object {
  if (!rangeAttributeFilter) return filter
  return {
    ...filter,
    rangeAttributeFilter: rangeAttributeFilter.map(({ fieldName, fieldValue }) => {
      const { minFieldValue, maxFieldValue } = (fieldValue ?? {}) as Record<string, unknown>
      return { fieldName, minValue: minFieldValue, maxValue: maxFieldValue }
    }),
  }
}

function listOf<T>(value: T[] | undefined): T[] {
  if (value === undefined) return []
  if (Array.isArray(value) && value.every((part) => part != null)) return value
  throw new ServiceFault(400, 'The parameter "filtersArray" must contain lists of filters.')
}
