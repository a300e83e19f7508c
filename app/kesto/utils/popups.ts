import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import PopupBase from 'corvane/PopupBase'

/** A pop-up goes with what it tells of. */
export function hidePopupOf({ infoWindow }: CorvaneMap, layer: GraphicsLayer): void {
  if (infoWindow instanceof PopupBase && infoWindow.getSelectedFeature()?._layer === layer) infoWindow.hide()
}
