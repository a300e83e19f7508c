import type Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import FeatureSet from '../../tasks/FeatureSet'
import type Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import { readPagesAsJson } from './readPages'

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
  if (!layer.hasService || query.objectIds?.length === 0) return stored
  const overrides = { where: query.where ?? null, returnStamps: layer.supportsStamps }
  const fullQuery = { ...layer._completeQuery({ outFields: ['*'], ...query }), ...overrides }
  const pages = readPagesAsJson(layer.url!, fullQuery)
  for await (const page of pages)
    for (const [index, feature] of new FeatureSet(page).features.entries()) {
      const { stamp } = page.features[index]!
      if (stamp) stamps.set(feature, stamp)
      stored.set(feature.attributes[layer.objectIdField], feature)
    }
  if (!pages.isComplete) throw new Error(jsapi.layers.partOfResult)
  return stored
}

/** Identifies the state in which a stored feature was read, if the service can compare states. */
export function stampOf(stored?: Graphic): string | undefined {
  return stored && stamps.get(stored)
}
