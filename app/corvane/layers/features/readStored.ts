import type Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import FeatureSet from '../../tasks/FeatureSet'
import type Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import { readAnswers } from './readPages'

const stamps = new WeakMap<Graphic, string>()

/**
 * Reads features as the service has them now, including those that the layer's filter hides. Deleted ones are missing.
 * Throws if the service returns only a part, because the others would seem to be deleted.
 */
export default async function readStored(
  layer: FeatureLayer,
  query: Partial<Query>,
): Promise<Map<unknown, Graphic>> {
  const stored = new Map<unknown, Graphic>()
  if (!layer.isServed || query.objectIds?.length === 0) return stored
  const more = { where: query.where ?? null, returnStamps: layer.givesStamps }
  const whole = { ...layer._complete({ outFields: ['*'], ...query }), ...more }
  const answers = readAnswers(layer.url!, whole)
  for await (const answer of answers)
    for (const [index, feature] of new FeatureSet(answer).features.entries()) {
      const { stamp } = answer.features[index]!
      if (stamp) stamps.set(feature, stamp)
      stored.set(feature.attributes[layer.objectIdField], feature)
    }
  if (!answers.isWhole) throw new Error(jsapi.layers.partOfResult)
  return stored
}

/** Identifies the state in which a stored feature was read, if the service can compare states. */
export function stampOf(stored?: Graphic): string | undefined {
  return stored && stamps.get(stored)
}
