import Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type MapServiceLayer from '../../../layers/OrluneDynamicMapServiceLayer'

/** Draws features that a layer no longer shows, until the map service's next image includes them. */
export default function drawUntilUpdate(
  features: Graphic[],
  layer: FeatureLayer,
  service: MapServiceLayer,
): void {
  const graphics = layer.getMap()?.graphics
  if (!graphics || service.suspended) return
  const drawn = features.map((feature) =>
    graphics.add(new Graphic(feature.geometry, layer._getSymbol(feature)), true),
  )
  service.once('update-end', () => graphics.removeAll(drawn))
}
