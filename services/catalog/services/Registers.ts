import monuments from '../../database/tables/monuments'
import source from '../source'
import { marker, simple } from '../symbols'
import type { LayerEntry, Limits, ServiceEntry } from '../types'

const register = (id: number, name: string, limits: Limits): LayerEntry => ({
  id,
  name,
  ...source(monuments),
  displayField: 'NAME',
  renderer: simple(marker([120, 70, 160, 255], 7), 'Monument'),
  limits,
})
const old = { version: 10, lacksPages: true, lacksOrder: true }
const withoutId = monuments.fields.filter(({ type }) => type !== 'corvaneFieldTypeOID')

const service: ServiceEntry = {
  name: 'Registers',
  description:
    'The same monuments from old and strict servers, which return only a few at a time without notice',
  copyright: 'Fictional data',
  kinds: ['MapServer', 'FeatureServer'],
  maxRecordCount: 250,
  layers: [
    register(0, 'From an old server', old),
    register(1, 'Without a list of IDs', { ...old, lacksIds: true }),
    register(2, 'Only in pages', { lacksIds: true }),
    register(3, 'In lowercase', { ...old, isSmall: true }),
    { ...register(4, 'Without their own IDs', old), fields: withoutId },
    { ...register(5, 'Only the first records', { ...old, lacksIds: true }), fields: withoutId },
  ],
}
export default service
