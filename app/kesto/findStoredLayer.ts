import findStoredLayers, { type LayerNames } from './findStoredLayers'

/** The layer that a single record was stored for. Whoever has several asks for all at once. */
export default function findStoredLayer<Layer>(
  stored: LayerNames,
  layers: Layer[],
  describe: (layer: Layer) => LayerNames,
): Layer | undefined {
  return findStoredLayers([stored], layers, describe)[0]
}
