import bicycleRoutes from '../../database/tables/bicycle_routes'
import stops from '../../database/tables/stops'
import source from '../source'
import { line, marker, simple } from '../symbols'
import type { ServiceEntry } from '../types'

const service: ServiceEntry = {
  name: 'PublicTransport',
  description: 'Stops with Russian names in nested groups, and a layer with markup in its name',
  copyright: 'Fictional data',
  hosted: true,
  kinds: ['FeatureServer'],
  layers: [
    { id: 0, name: 'Транспорт', type: 'Group Layer' },
    { id: 1, name: 'Городской транспорт', type: 'Group Layer', parent: 0 },
    {
      id: 2,
      name: 'Остановки',
      parent: 1,
      ...source(stops),
      displayField: 'NAME',
      renderer: simple(marker([120, 60, 150, 255], 8), 'Остановка'),
    },
    {
      id: 3,
      name: 'Routes <b>A</b> & <img src=x onerror=alert(1)>',
      parent: 0,
      ...source(bicycleRoutes),
      renderer: simple(line([60, 140, 90, 255], 2), 'Route'),
    },
  ],
}
export default service
