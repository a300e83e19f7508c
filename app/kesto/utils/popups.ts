import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import PopupBase from 'corvane/PopupBase'

/** Hides the pop-up if it shows a feature of the layer. */
export function hidePopupOf({ infoWindow }: CorvaneMap, layer: GraphicsLayer): void {
  if (infoWindow instanceof PopupBase && infoWindow.getSelectedFeature()?._layer === layer) infoWindow.hide()
}
