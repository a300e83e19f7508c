import type Graphic from '../../graphic'
import type FeatureLayer from '../../layers/FeatureLayer'

/** The layer's graphics that the edit results refer to, in the layer's order. */
function findFeatures(results: { objectId: number }[], layer: FeatureLayer): Graphic[]
function findFeatures(
  results: { objectId: number }[],
  layer: FeatureLayer,
  callback: (features: Graphic[]) => void,
): void
function findFeatures(
  results: { objectId: number }[],
  { graphics, objectIdField }: FeatureLayer,
  callback?: (features: Graphic[]) => void,
): Graphic[] | undefined {
  const ids = new Set<unknown>(results.map(({ objectId }) => objectId))
  const features = graphics.filter(({ attributes }) => ids.has(attributes[objectIdField]))
  if (!callback) return features
  callback(features)
  return
}

/** All selected features, layer by layer. */
function getSelection(layers: FeatureLayer[]): Graphic[] {
  return layers.flatMap((layer) => layer.getSelectedFeatures())
}

export default { findFeatures, getSelection }
