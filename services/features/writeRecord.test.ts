import { expect, test } from 'vitest'
import type { LayerEntry } from '../catalog/types'
import { text } from '../database/fields'
import type { SpatialReference } from '../geometry/references'
import { changedCells } from './writeRecord'

test('fields whose names differ only in case get their own values', () => {
  const layer: LayerEntry = {
    id: 0,
    name: 'Shops',
    type: 'Table',
    fields: [text('NAME', 'A'), text('name', 'B')],
  }
  const cellsFor = (attributes: object) =>
    changedCells(
      {
        layer,
        feature: { attributes: { ...attributes } },
        reference: {} as SpatialReference,
        user: null,
        time: new Date(),
        pastStates: [],
      },
      {},
    )
  expect(cellsFor({ NAME: 'x', name: 'y' })).toEqual({ NAME: 'x', name: 'y' })
  expect(cellsFor({ name: 'y' })).toEqual({ name: 'y' })
})
