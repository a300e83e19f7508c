import type { GraphicJSON } from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type { FeatureCollectionJSON } from 'corvane/layers/features/description'
import orluneUtils from 'corvane/orlune/utils'
import type { Source } from './findSource'

/** For this many features, comparing them takes longer than drawing them. */
const maxComparedFeatures = 10_000

/** Requests a portal item, and updates the layers that were created from it. */
export default async function refreshCollection(itemId: string, sources: Source[]): Promise<void> {
  const { itemData } = await orluneUtils.getItem<{ layers?: FeatureCollectionJSON[] }>(itemId)
  const layers = itemData?.layers
  if (!layers) throw new Error(`The item "${itemId}" has no layers.`)
  for (const source of sources) {
    if (source.type !== 'Feature Collection') continue
    const { index, record } = source.part
    const hasSameName = (layer?: FeatureCollectionJSON) =>
      layer?.layerDefinition?.name === record.layerDefinition?.name
    // Check the same index first, because two layers of a collection can have the same name.
    const updated = hasSameName(layers[index]) ? layers[index] : layers.find(hasSameName)
    if (updated) updateFeatures(source.layer, record, updated)
  }
}

function updateFeatures(
  layer: FeatureLayer,
  record: FeatureCollectionJSON,
  { layerDefinition, featureSet }: FeatureCollectionJSON,
): void {
  const features = featureSet?.features ?? []
  if (
    features.length < maxComparedFeatures &&
    JSON.stringify(features) === JSON.stringify(record.featureSet?.features)
  )
    return
  record.featureSet = { ...featureSet, features }
  const located = features.filter(({ geometry }: GraphicJSON) => geometry)
  if (located.length < features.length) console.warn('Null geometry skipped')
  // A temporary layer converts the features in the same way as the original layer did.
  const temporaryLayer = new FeatureLayer({
    layerDefinition: { ...layerDefinition, objectIdField: layer.objectIdField },
    featureSet: { ...featureSet, features: structuredClone(located) },
  })
  const graphics = [...temporaryLayer.graphics]
  temporaryLayer.clear()
  layer.clear()
  for (const graphic of graphics) layer.add(graphic)
}
