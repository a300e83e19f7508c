import type Graphic from '../../graphic'
import type Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import readPages from './readPages'

/** Features as the service has them now, also those that the layer's filter hides; who is deleted is missing. */
export default async function readStored(
  layer: FeatureLayer,
  query: Partial<Query>,
): Promise<Map<unknown, Graphic>> {
  const stored = new Map<unknown, Graphic>()
  if (!layer.isServed || query.objectIds?.length === 0) return stored
  const whole = { ...layer._complete({ outFields: ['*'], ...query }), where: query.where ?? null }
  for await (const { features } of readPages(layer.url!, whole))
    for (const feature of features) stored.set(feature.attributes[layer.objectIdField], feature)
  return stored
}
