import counties from '../../database/tables/counties'
import states from '../../database/tables/states'
import source from '../source'
import { type Color, classBreaks, fill, labels, simple } from '../symbols'
import type { LayerEntry, ServiceEntry } from '../types'

const edge: Color = [255, 255, 255, 160]
const density = (color: Color) => fill(color, edge, 0.4)

export const statesLayer: LayerEntry = {
  id: 0,
  name: 'States',
  ...source(states),
  displayField: 'NAME',
  renderer: simple(fill([0, 0, 0, 0], [80, 90, 110, 255], 1.2), 'State'),
}

export const countiesLayer: LayerEntry = {
  id: 1,
  name: 'Counties',
  description: 'Counties by the population of their towns per square kilometer',
  ...source(counties),
  displayField: 'NAME',
  renderer: classBreaks('DENSITY', 0, [
    [1, 'Up to 1', density([255, 255, 204, 255])],
    [5, '1 to 5', density([199, 233, 180, 255])],
    [20, '5 to 20', density([127, 205, 187, 255])],
    [100, '20 to 100', density([65, 182, 196, 255])],
    [500, '100 to 500', density([44, 127, 184, 255])],
    [1_000_000, 'More than 500', density([37, 52, 148, 255])],
  ]),
}

const service: ServiceEntry = {
  name: 'UnitedStates',
  description: 'States and counties of the United States, in an equal-area projection',
  copyright: 'U.S. Census Bureau; GeoNames',
  kinds: ['MapServer', 'FeatureServer'],
  wkid: 102003,
  initialExtent: [-2_500_000, -1_600_000, 2_400_000, 1_700_000],
  maxRecordCount: 4000,
  layers: [
    {
      ...statesLayer,
      labelingInfo: [labels('[ABBREVIATION]', [50, 60, 80, 255], 10, { weight: 'bold' })],
    },
    countiesLayer,
  ],
}
export default service
