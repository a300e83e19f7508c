import type CorvaneMap from 'corvane/map'
import openWebMap from 'kesto/openWebMap.fixture'
import { afterAll, beforeAll, expect, inject, test, vi } from 'vitest'
import type { QueryTaskConfig } from './QueryConfig'
import SingleTask, { getQueryType, type QueryResult, queryTypes } from './SingleTask'

const server = `${inject('services')}/server/rest/services`
let map: CorvaneMap
beforeAll(async () => {
  map = await openWebMap('monuments')
})
afterAll(() => map.destroy())

interface TaskOptions extends Partial<QueryTaskConfig> {
  where?: string
  queryType?: number
}

async function prepare(layer: string, { where = 'OBJECTID <= 2100', queryType, ...more }: TaskOptions = {}) {
  const state = SingleTask.getCleanCurrentAttrsTemplate()
  const task = new SingleTask(map, state)
  state.config = {
    name: '',
    url: `${server}/${layer}`,
    filter: { logicalOperator: 'AND', parts: [] },
    popup: { title: '${NAME} ${GONE}', fields: [] },
    resultsSymbol: null,
    objectIdField: 'OBJECTID',
    ...more,
  }
  state.layerInfo = await task._getLayerInfoWithRelationships(state.config.url)
  state.queryType = queryType ?? getQueryType(state.layerInfo)
  Object.assign(state.query, { where, maxRecordCount: state.layerInfo.maxRecordCount })
  return { task, state }
}

const idsOf = ({ features }: QueryResult) =>
  features.map(({ attributes }) => attributes['OBJECTID'] as number)

/** The sizes of all pages, and the number of different records in them. */
async function readAll(task: SingleTask) {
  const pages = [idsOf(await task.executeQueryForFirstTime())]
  while (task.hasMore) pages.push(idsOf((await task.executeQueryWhenScrollToBottom())!))
  return { sizes: pages.map(({ length }) => length), count: new Set(pages.flat()).size }
}

test.each([
  ['page by page', 0, queryTypes.pages, [1000, 1000, 100]],
  ['by ID if the service doesn’t support paging', 1, queryTypes.ids, [1000, 1000, 100]],
  ['by ID if the service is old', 3, queryTypes.ids, [1000, 1000, 100]],
])('every record of a service is read exactly once: %s', async (_, layer, queryType, sizes) => {
  const { task, state } = await prepare(`Heritage/FeatureServer/${layer}`)
  expect(state.queryType).toBe(queryType)
  expect(await readAll(task)).toEqual({ sizes, count: 2100 })
  expect((await task.executeQueryWhenScrollToBottom())!.features).toEqual([])
})

test.each([queryTypes.pages, queryTypes.ids])(
  'no record is missing if the service returns fewer at a time than it promises (query type %i)',
  async (queryType) => {
    const { task } = await prepare('Heritage/FeatureServer/4', { where: 'OBJECTID <= 100', queryType })
    expect(await readAll(task)).toEqual({ sizes: [40, 40, 20], count: 100 })
  },
)

test('records that were deleted in the meantime neither cause duplicates nor end the list', async () => {
  const { task, state } = await prepare('Heritage/FeatureServer/1', { where: 'OBJECTID <= 30' })
  state.query.maxRecordCount = 10
  await task.executeQueryForFirstTime()
  state.query.objectIds.splice(12, 0, ...Array.from({ length: 25 }, (_, index) => 900_000 + index))
  const rest: number[] = []
  while (task.hasMore) rest.push(...idsOf((await task.executeQueryWhenScrollToBottom())!))
  expect(rest.sort((a, b) => a - b)).toEqual(Array.from({ length: 20 }, (_, index) => index + 11))
})

test('a service that supports neither pages nor IDs returns all results at once', async () => {
  const { task, state } = await prepare('Heritage/FeatureServer/0', {
    where: 'OBJECTID < 6',
    queryType: queryTypes.single,
  })
  expect(await task.executeQueryForFirstTime()).toMatchObject({ relatedResults: [], relatedTableIds: [] })
  expect(state.query.allCount).toBe(5)
  expect(task.executeQueryWhenScrollToBottom()).toBeNull()
})

test('a temporary error doesn’t mean that the service can’t list IDs', async () => {
  const { task, state } = await prepare('Heritage/FeatureServer/1', { where: 'OBJECTID <= 5' })
  const fetchSpy = vi.spyOn(window, 'fetch').mockImplementation(async () => new Response('', { status: 500 }))
  await expect(task.executeQueryForFirstTime()).rejects.toThrow('500')
  fetchSpy.mockRestore()
  expect(idsOf(await task.executeQueryForFirstTime())).toHaveLength(5)
  expect(state.queryType).toBe(queryTypes.ids)
})

test('results are sorted as configured, and include their related records', async () => {
  const { task, state } = await prepare('Planning/LandAndBuildings/FeatureServer/1', {
    where: 'STOREYS >= 14',
    orderByFields: ['GONE ASC', 'BUILDING_NO DESC'],
  })
  const { features, relatedResults, relatedTableIds } = await task.executeQueryForFirstTime()
  const numbers = features.map(({ attributes }) => attributes['BUILDING_NO'] as number)
  expect(numbers).toEqual([...numbers].sort((a, b) => b - a))
  const { relationships } = state.layerInfo!
  expect(relatedTableIds).toEqual(relationships.map(({ id }) => id))
  const index = relationships.findIndex(({ name }) => name === 'Inspections')
  const found = Object.values(relatedResults[index]!).flatMap((set) => set.features)
  expect(found.length).toBeGreaterThan(0)
  for (const { attributes } of found) expect(numbers).toContain(attributes['BUILDING_NO'])
})

test('a query that finds nothing returns an empty page, and a missing layer causes an error', async () => {
  for (const layer of [0, 1]) {
    const { task } = await prepare(`Heritage/FeatureServer/${layer}`, { where: 'OBJECTID < 0' })
    expect(await readAll(task)).toEqual({ sizes: [0], count: 0 })
  }
  await expect(prepare('Heritage/FeatureServer/99')).rejects.toThrow()
})
