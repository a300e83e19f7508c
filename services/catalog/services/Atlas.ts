import cities from '../../database/tables/cities'
import countries from '../../database/tables/countries'
import source from '../source'
import { fill, marker, simple } from '../symbols'
import type { ServiceEntry } from '../types'

/** Tiles whose layers can be queried, but not turned on or off. */
const service: ServiceEntry = {
  name: 'Atlas',
  description: 'The light basemap, with its towns and countries',
  copyright: 'Natural Earth; GeoNames',
  kinds: ['MapServer'],
  tileStyle: 'light',
  layers: [
    { id: 0, name: 'Places', type: 'Group Layer' },
    {
      id: 1,
      name: 'Towns',
      parent: 0,
      ...source(cities),
      displayField: 'NAME',
      renderer: simple(marker([90, 90, 100, 255], 4), 'Town'),
    },
    {
      id: 2,
      name: 'Countries',
      ...source(countries),
      displayField: 'NAME',
      renderer: simple(fill([246, 244, 239, 255], [190, 180, 200, 255]), 'Country'),
    },
  ],
}
export default service
