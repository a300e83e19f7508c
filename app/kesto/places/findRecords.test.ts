import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import { expect, it, vi } from 'vitest'
import { findRelated } from './findRecords'

const record = (OBJECTID: number) => new Graphic(null, null, { OBJECTID })

function makeLayer(getPage: (start: number) => Graphic[]) {
  const queryRelatedFeatures = vi.fn(async ({ start }: { start: number | null }) => {
    if (queryRelatedFeatures.mock.calls.length > 9) throw new Error('The query never ends.')
    return { 7: { features: getPage(start ?? 0), exceededTransferLimit: true } }
  })
  return { objectIdField: 'OBJECTID', queryRelatedFeatures } as unknown as FeatureLayer
}

const findRelatedIds = async (layer: FeatureLayer) => {
  const { signal } = new AbortController()
  const { records, isComplete } = await findRelated(layer, record(7), { relationShipId: 0 }, signal)
  return [isComplete, ...records.map(({ attributes }) => attributes['OBJECTID'])]
}

it('reads related records page by page', async () => {
  const all = [1, 2, 3, 4, 5].map(record)
  expect(await findRelatedIds(makeLayer((start) => all.slice(start, start + 2)))).toEqual([
    true,
    1,
    2,
    3,
    4,
    5,
  ])
})

it('reports an incomplete result if the service keeps returning the same records', async () => {
  expect(await findRelatedIds(makeLayer(() => [1, 2].map(record)))).toEqual([false, 1, 2])
})
