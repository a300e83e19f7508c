import monuments from '../../database/tables/monuments'
import source from '../source'
import { marker, simple } from '../symbols'
import type { LayerEntry, ServiceEntry } from '../types'

const createMonumentLayer = (id: number, name: string, limits?: LayerEntry['limits']): LayerEntry => ({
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
  description: 'One register of monuments, as different types of servers provide it',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  maxRecordCount: 1000,
  layers: [
    createMonumentLayer(0, 'Monuments'),
    createMonumentLayer(1, 'Without paging', { lacksPages: true }),
    createMonumentLayer(2, 'Without sorting', { lacksOrder: true }),
    createMonumentLayer(3, 'From an old server', { version: 10, lacksPages: true, lacksOrder: true }),
    {
      ...createMonumentLayer(4, 'Fewer records than announced', { maxRecords: 40 }),
      timeInfo: { startTimeField: 'LISTED' },
    },
  ],
}
export default service
