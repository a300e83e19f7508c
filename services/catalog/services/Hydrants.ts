import hydrants from '../../database/tables/hydrants'
import source from '../source'
import { labels, marker, simple } from '../symbols'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'Hydrants',
  description: 'Fire hydrants in the sample town',
  copyright: 'Fictional data',
  kinds: ['MapServer'],
  layers: [
    {
      id: 0,
      name: 'Hydrants',
      ...source(hydrants),
      displayField: 'HYDRANT_NO',
      renderer: simple(marker([30, 90, 160, 255], 9, [255, 255, 255, 255], 1.2), 'Hydrant'),
      labelingInfo: [
        labels('[HYDRANT_NO]', [20, 60, 110, 255], 8, {
          placement: 'corvaneServerPointLabelPlacementAboveRight',
          minScale: 6000,
        }),
      ],
    },
  ],
}
export default service
