import { expect, inject, test } from 'vitest'
import FeatureLayer from '../../../layers/FeatureLayer'
import whenLoaded from '../../../layers/whenLoaded'
import toSqlCondition from './toSqlCondition'

const schools = 'Neighbourhood/FeatureServer/0'
const collisions = 'Transportation/Traffic/MapServer/0'

test.for([
  [schools, 'HEAD', 'contains', "d'a", ({ HEAD }) => /d'a/i.test(String(HEAD))],
  [schools, 'NAME', 'contains', '%', () => false],
  [schools, 'NAME', 'begins', 'w', ({ NAME }) => /^w/i.test(String(NAME))],
  [schools, 'NAME', 'isNotEmpty', '', ({ NAME }) => NAME !== null],
  [schools, 'PUPILS', 'atLeast', '1,000', ({ PUPILS }) => Number(PUPILS) >= 1000],
  [schools, 'PUPILS', 'lessThan', '400', ({ PUPILS }) => Number(PUPILS) < 400],
  [
    collisions,
    'HAPPENED',
    'since',
    '2025-06-01',
    ({ HAPPENED }) => Number(HAPPENED) >= new Date(2025, 5, 1).getTime(),
  ],
] as [string, string, string, string, (attributes: Record<string, unknown>) => boolean][])(
  '%s: %s %s "%s" finds the expected records',
  async ([servicePath, name, comparison, input, matches]) => {
    const url = `${inject('services')}/server/rest/services/${servicePath}`
    const layer = await whenLoaded(new FeatureLayer(url))
    const where = toSqlCondition(layer.getField(name)!, comparison, input)!
    const { features } = await layer.queryFeatures({ outFields: ['*'] })
    const expected = features.filter(({ attributes }) => matches(attributes))
    expect(await layer.queryCount({ where })).toBe(expected.length)
  },
)
