import type GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import PopupBase from 'corvane/PopupBase'

/** The tools that each map's pop-ups wait for. */
const tools = new WeakMap<CorvaneMap, Set<object>>()

/** A tool takes the map's clicks for itself: they open no pop-ups until it lets them. */
export function pausePopups(map: CorvaneMap, tool: object): void {
  const waitedFor = tools.get(map) ?? new Set()
  tools.set(map, waitedFor)
  // Where none are wanted in the first place, none come back.
  if (!waitedFor.size && !map.showInfoWindowOnClick) return
  waitedFor.add(tool)
  map.setInfoWindowOnClick(false)
}

/** Clicks open pop-ups again, unless another tool still needs them. */
export function resumePopups(map: CorvaneMap, tool: object): void {
  const waitedFor = tools.get(map)
  if (waitedFor?.delete(tool) && !waitedFor.size) map.setInfoWindowOnClick(true)
}

/** Whether it takes the map's clicks for itself. */
export function takesClicks(map: CorvaneMap, tool: object): boolean {
  return !!tools.get(map)?.has(tool)
}

/** A pop-up goes with what it tells of. */
export function hidePopupOf({ infoWindow }: CorvaneMap, layer: GraphicsLayer): void {
  if (infoWindow instanceof PopupBase && infoWindow.getSelectedFeature()?._layer === layer) infoWindow.hide()
}
