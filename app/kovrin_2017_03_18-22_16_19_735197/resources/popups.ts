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
const closer = document.getElementById('popup-closer')!

const overlayPopup = new Overlay({ element: popup, insertFirst: false })
map.addOverlay(overlayPopup)

/** Highlights an area above all layers. The search for areas at the pointer ignores this layer. */
const featureOverlay = new VectorLayer({
  map,
  source: new VectorSource({ useSpatialIndex: false }),
  style: new Style({ fill: new Fill({ color: '#ffff00' }) }),
})
let highlight: Feature | undefined

closer.addEventListener('click', () => showAt())
map.getViewport()!.addEventListener('pointerleave', () => popup.classList.contains('held') || showAt())

export function onPointerMove(event: MapBrowserEvent<PointerEvent>): void {
  const { pointerType, target } = event.originalEvent
  // A pop-up that was opened with a click stays while the pointer is in it.
  if (event.dragging || pointerType === 'touch' || popup.contains(target as Node)) return
  hold(false)
  showAt(event.coordinate)
}

/**
 * Touch users can't hover, so a tap shows the pop-up. After a mouse click, the pointer can enter it to reach its links.
 */
export function onSingleClick({ coordinate }: { coordinate: Coordinate }): void {
  hold(true)
  showAt(coordinate)
}

/** A pop-up that follows the pointer must not catch its clicks. */
function hold(isHeld: boolean): void {
  popup.classList.toggle('held', isHeld)
  popup.parentElement!.style.pointerEvents = isHeld ? 'auto' : 'none'
}

/** Highlights the area at a location and shows its pop-up. Without a location, both disappear. */
export function showAt(place?: Coordinate): void {
  const found = place && lowestAreaAt(place)
  if (found !== highlight) {
    const source = featureOverlay.getSource()!
    source.clear(true)
    if (found) source.addFeature(found)
    highlight = found
    content.replaceChildren()
    const table = found && featureTable(found, watches)
    if (table) content.append(table)
  }
  if (place && content.firstChild) {
    overlayPopup.setPosition(place)
    keepInside(map.getPixelFromCoordinate(place))
  } else {
    if (popup.contains(document.activeElement)) map.getTargetElement()!.focus()
    overlayPopup.setPosition(undefined)
  }
}

/** Finds the bottom area at a location. Only areas can be hit, so it's enough to test the few around it exactly. */
function lowestAreaAt(place: Coordinate): Feature | undefined {
  const [x, y] = wrapX([...place], map.getView().getProjection()) as [number, number]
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
    offset(x!, width, popup.offsetWidth, 0),
    offset(y!, height, popup.offsetHeight, gap),
  ])
}

function offset(start: number, room: number, size: number, gap: number): number {
  if (start + gap + size <= room) return gap
  return start - gap >= size ? -size - gap : room - start - size
}
