import warnings from '../../database/tables/warnings'
import source from '../source'
import { fill, simple } from '../symbols'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'NWS_Forecasts_Guidance_Warnings/watch_warn_adv',
  description: 'Fictional weather warnings',
  copyright: 'Fictional data',
  kinds: ['MapServer'],
  layers: [
    {
      id: 1,
      name: 'WatchesWarnings',
      ...source(warnings),
      displayField: 'prod_type',
      renderer: simple(fill([233, 55, 210, 90], [0, 0, 0, 90])),
    },
  ],
}
export default service
