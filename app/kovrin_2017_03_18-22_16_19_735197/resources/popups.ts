import { type Coordinate, wrapX } from 'ol/coordinate'
import type Feature from 'ol/Feature'
import VectorLayer from 'ol/layer/Vector'
import type MapBrowserEvent from 'ol/MapBrowserEvent'
import Overlay from 'ol/Overlay'
import VectorSource from 'ol/source/Vector'
import Fill from 'ol/style/Fill'
import Style from 'ol/style/Style'
import { getUid } from 'ol/util'
import { watches } from '../layers/layers'
import featureTable from './featureTable'
import map from './map'

const popup = document.getElementById('popup')!
const content = document.getElementById('popup-content')!
const closeButton = document.getElementById('popup-closer')!

const overlayPopup = new Overlay({ element: popup, insertFirst: false })
map.addOverlay(overlayPopup)

/** Highlights an area above all layers. The search for areas at the pointer ignores this layer. */
const featureOverlay = new VectorLayer({
  map,
  source: new VectorSource({ useSpatialIndex: false }),
  style: new Style({ fill: new Fill({ color: '#ffff00' }) }),
})
let highlight: Feature | undefined

closeButton.addEventListener('click', () => showAt())
map.getViewport()!.addEventListener('pointerleave', () => popup.classList.contains('held') || showAt())

export function onPointerMove(event: MapBrowserEvent<PointerEvent>): void {
  const { pointerType, target } = event.originalEvent
  // A pop-up that was opened with a click stays while the pointer is in it.
  if (event.dragging || pointerType === 'touch' || popup.contains(target as Node)) return
  setInteractive(false)
  showAt(event.coordinate)
}

/**
 * Touch users can't hover, so a tap shows the pop-up. After a mouse click, the pointer can enter it to reach its links.
 */
export function onSingleClick({ coordinate }: { coordinate: Coordinate }): void {
  setInteractive(true)
  showAt(coordinate)
}

/** A pop-up that follows the pointer must not catch its clicks. */
function setInteractive(isInteractive: boolean): void {
  popup.classList.toggle('held', isInteractive)
  popup.parentElement!.style.pointerEvents = isInteractive ? 'auto' : 'none'
}

/** Highlights the area at a location and shows its pop-up. Without a location, both disappear. */
export function showAt(point?: Coordinate): void {
  const area = point && findLowestArea(point)
  if (area !== highlight) {
    const source = featureOverlay.getSource()!
    source.clear(true)
    if (area) source.addFeature(area)
    highlight = area
    content.replaceChildren()
    const table = area && featureTable(area, watches)
    if (table) content.append(table)
  }
  if (point && content.firstChild) {
    overlayPopup.setPosition(point)
    keepInside(map.getPixelFromCoordinate(point))
  } else {
    if (popup.contains(document.activeElement)) map.getTargetElement()!.focus()
    overlayPopup.setPosition(undefined)
  }
}

/** Finds the bottom area at a location. Only areas can be hit, so it's enough to test the few around it exactly. */
function findLowestArea(point: Coordinate): Feature | undefined {
  const [x, y] = wrapX([...point], map.getView().getProjection()) as [number, number]
  return (
    watches
      .getSource()!
      .getFeaturesInExtent([x, y, x, y])
      // Areas are drawn in the order in which they were created.
      .sort((one, other) => Number(getUid(one)) - Number(getUid(other)))
      .find((feature) => feature.getGeometry()!.intersectsCoordinate([x, y]))
  )
}

/** Puts the pop-up's top left corner at the location, or another corner if there isn't enough room on the map. */
function keepInside([x, y]: number[]): void {
  const [width, height] = map.getSize() as [number, number]
  const fitsBeside = Math.max(x!, width - x!) >= popup.offsetWidth
  // On a narrow map, it goes above or below with a small gap, so that the area stays visible.
  const gap = fitsBeside ? 0 : 12
  popup.style.maxBlockSize = fitsBeside ? '' : `${Math.floor(Math.max(y!, height - y!)) - gap}px`
  overlayPopup.setOffset([
    getOffset(x!, width, popup.offsetWidth, 0),
    getOffset(y!, height, popup.offsetHeight, gap),
  ])
}

function getOffset(start: number, available: number, size: number, gap: number): number {
  if (start + gap + size <= available) return gap
  return start - gap >= size ? -size - gap : available - start - size
}
