/*
 * Checks which statistics statisticsOf derives from a tab and its layers, and what becomes of
 * markup in their labels.
 */
import { expect, test } from 'vitest'
import type Source from './Source'
import { statisticsOf } from './statistics'

const alias = '<a href="/">Sign in</a>'
const escaped = '&lt;a href=&quot;/&quot;&gt;Sign in&lt;/a&gt;'
const layer = { fields: [{ name: 'HOUSES', alias, type: 'corvaneFieldTypeInteger' }] }

test.each([
  ['the sum of a field that was not selected', undefined, escaped],
  ['a field that keeps its own name', alias, escaped],
  [
    'a field that the author has named',
    '<b>Houses</b><img src="x" onerror="alert(1)">',
    '<b>Houses</b><img src="x">',
  ],
])('%s has a label without unsafe HTML', (_, label, expected) => {
  // Without a label, nothing is selected, so the sum comes from the fallback to numeric fields,
  // which HOUSES meets by its integer type. Its alias is then escaped as a whole, whereas an
  // author's label keeps simple tags such as b.
  const fields = label ? [{ type: 'sum' as const, expression: 'HOUSES', label }] : undefined
  const tab = { type: 'summary' as const, advConfig: { fields } }
  const statistics = statisticsOf(tab, [{ layer } as unknown as Source], 'COUNT')
  expect(statistics).toEqual([{ type: 'sum', field: 'HOUSES', alias: expected }])
})

test('for a layer without numeric fields, the features are counted', () => {
  const source = { layer: { fields: [], objectIdField: 'ID' } } as unknown as Source
  // No field qualifies for a sum here, so the count takes the layer's object ID field and the
  // given text as its label.
  const statistics = statisticsOf({ type: 'summary' }, [source], 'COUNT')
  expect(statistics).toEqual([{ type: 'count', field: 'ID', alias: 'COUNT' }])
})
