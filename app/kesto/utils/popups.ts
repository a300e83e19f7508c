import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import takeClicks, { type Clicks } from 'corvane/map/takeClicks'
import PopupBase from 'corvane/PopupBase'
import { handles } from 'toolkit/Handle'

const claims = new WeakMap<object, Clicks>()

/** A tool takes the map's clicks for itself: they open no pop-ups until it lets them. */
export function pausePopups(map: CorvaneMap, tool: object): void {
  const claim = claims.get(tool)
  if (claim) claim.takeAgain()
  else
    claims.set(
      tool,
      takeClicks(map, () => handles()),
    )
}

/** Clicks open pop-ups again, unless another tool still needs them. */
export function resumePopups(_map: CorvaneMap, tool: object): void {
  claims.get(tool)?.remove()
  claims.delete(tool)
}

/** A pop-up goes with what it tells of. */
export function hidePopupOf({ infoWindow }: CorvaneMap, layer: GraphicsLayer): void {
  if (infoWindow instanceof PopupBase && infoWindow.getSelectedFeature()?._layer === layer) infoWindow.hide()
}
