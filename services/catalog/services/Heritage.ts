import monuments from '../../database/tables/monuments'
import source from '../source'
import { marker, simple } from '../symbols'
import type { LayerEntry, ServiceEntry } from '../types'

const register = (id: number, name: string, limits?: LayerEntry['limits']): LayerEntry => ({
  id,
  name,
  limits,
  ...source(monuments),
  displayField: 'NAME',
  hidden: id > 0,
  renderer: simple(marker([120, 70, 160, 255], 7), 'Monument'),
})

const service: ServiceEntry = {
  name: 'Heritage',
  description: 'One register of monuments, as servers of different age and kind hand it out',
  copyright: 'Made-up records',
  kinds: ['MapServer', 'FeatureServer'],
  maxRecordCount: 1000,
  layers: [
    register(0, 'Monuments'),
    register(1, 'Without pages', { lacksPages: true }),
    register(2, 'Without order', { lacksOrder: true }),
    register(3, 'Of an old server', { version: 10, lacksPages: true, lacksOrder: true }),
    { ...register(4, 'Fewer than it says', { records: 40 }), timeInfo: { startTimeField: 'LISTED' } },
  ],
}
export default service
