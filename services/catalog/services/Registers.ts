import monuments from '../../database/tables/monuments'
import source from '../source'
import { marker, simple } from '../symbols'
import type { LayerEntry, Limits, ServiceEntry } from '../types'

const createMonumentLayer = (id: number, name: string, limits: Limits): LayerEntry => ({
  id,
  name,
  ...source(monuments),
  displayField: 'NAME',
  renderer: simple(marker([120, 70, 160, 255], 7), 'Monument'),
  limits,
})
const oldServerLimits = { version: 10, lacksPages: true, lacksOrder: true }
const withoutId = monuments.fields.filter(({ type }) => type !== 'corvaneFieldTypeOID')

const service: ServiceEntry = {
  name: 'Registers',
  description:
    'The same monuments from old and strict servers, which return only a few at a time without notice',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  maxRecordCount: 250,
  layers: [
    createMonumentLayer(0, 'From an old server', oldServerLimits),
    createMonumentLayer(1, 'Without a list of IDs', { ...oldServerLimits, lacksIds: true }),
    createMonumentLayer(2, 'Only in pages', { lacksIds: true }),
    createMonumentLayer(3, 'In lowercase', { ...oldServerLimits, hasLowercaseFields: true }),
    { ...createMonumentLayer(4, 'Without their own IDs', oldServerLimits), fields: withoutId },
    {
      ...createMonumentLayer(5, 'Only the first records', { ...oldServerLimits, lacksIds: true }),
      fields: withoutId,
    },
  ],
}
export default service
