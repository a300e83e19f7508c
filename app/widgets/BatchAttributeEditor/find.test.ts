import FeatureLayer from 'corvane/layers/FeatureLayer'
import { expect, test } from 'vitest'
import { queryByValue } from './find'

test('a value can’t become more than a value', async () => {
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
