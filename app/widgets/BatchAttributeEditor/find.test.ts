import Polyline from 'corvane/geometry/Polyline'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, onTestFinished, test } from 'vitest'
import { queryByShape, queryByValue } from './find'

test('the tolerance of a line that was drawn by hand depends on the scale, and that of a layer’s line doesn’t', async () => {
  const map = await openWebMap('public-space')
  onTestFinished(() => map.destroy())
  await map.setScale(100_000)
  const line = new Polyline({
    paths: [
      [
        [0, 0],
        [100, 0],
      ],
    ],
    spatialReference: { wkid: 102100 },
  })
  const heightOf = ({ geometry }: ReturnType<typeof queryByShape>) => geometry!.getExtent()!.getHeight()
  expect(heightOf(queryByShape(line))).toBeCloseTo(20, 0)
  expect(heightOf(queryByShape(line, map))).toBeGreaterThan(100)
})

test('a value can’t add other conditions to a query', async () => {
  const fields = [
    { name: 'OWNER', type: 'corvaneFieldTypeString' },
    { name: 'FLOORS', type: 'corvaneFieldTypeInteger' },
  ]
  const layer = new FeatureLayer({ layerDefinition: { name: 'Houses', fields } })
  await expect.poll(() => layer.loaded).toBe(true)
  const whereOf = (name: string, value: unknown) => queryByValue(layer, name, value)?.where
  expect(whereOf('owner', "D'Angelo' OR 1=1")).toBe("OWNER = 'D''Angelo'' OR 1=1'")
  expect(whereOf('FLOORS', '3')).toBe('FLOORS = 3')
  for (const text of ['3 OR 1=1', '', ' ']) expect(whereOf('FLOORS', text)).toBeUndefined()
  expect(queryByValue(layer, 'LOST', 3)).toBeNull()
})
