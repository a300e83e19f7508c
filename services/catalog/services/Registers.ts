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
    'The same monuments as old and strict servers hand them out, a few at a time and without a word',
  copyright: 'Made-up records',
  kinds: ['MapServer', 'FeatureServer'],
  maxRecordCount: 250,
  layers: [
    register(0, 'Of an old server', old),
    register(1, 'Without a list of ids', { ...old, lacksIds: true }),
    register(2, 'In pages alone', { lacksIds: true }),
    register(3, 'In small letters', { ...old, isSmall: true }),
    { ...register(4, 'Without ids of their own', old), fields: withoutId },
    { ...register(5, 'The first ones alone', { ...old, lacksIds: true }), fields: withoutId },
  ],
}
export default service
