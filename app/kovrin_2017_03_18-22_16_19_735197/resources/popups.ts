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

/** Above all layers; whatever lies under the pointer is looked for without it. */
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
  // A pop-up that was clicked open stays as long as the pointer is in it.
  if (event.dragging || pointerType === 'touch' || popup.contains(target as Node)) return
  hold(false)
  showAt(event.coordinate)
}

/** A finger doesn't hover: its tap shows the pop-up. After a mouse's click it can be entered, for its links. */
export function onSingleClick({ coordinate }: { coordinate: Coordinate }): void {
  hold(true)
  showAt(coordinate)
}

/** A pop-up that follows the pointer never catches its clicks. */
function hold(isHeld: boolean): void {
  popup.classList.toggle('held', isHeld)
  popup.parentElement!.style.pointerEvents = isHeld ? 'auto' : 'none'
}

/** Names the area at a place and marks it; without one nothing is named any more. */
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

/** Only areas are ever hit, so that the exact test of those few around the place is enough. */
function lowestAreaAt(place: Coordinate): Feature | undefined {
  const [x, y] = wrapX([...place], map.getView().getProjection()) as [number, number]
  return (
    watches
      .getSource()!
      .getFeaturesInExtent([x, y, x, y])
      // They are drawn in the order in which they were made.
      .sort((one, other) => Number(getUid(one)) - Number(getUid(other)))
      .find((feature) => feature.getGeometry()!.intersectsCoordinate([x, y]))
  )
}

/** The pop-up's corner stands at the place; where the map ends too soon, another corner does. */
function keepInside([x, y]: number[]): void {
  const [width, height] = map.getSize() as [number, number]
  const fitsBeside = Math.max(x!, width - x!) >= popup.offsetWidth
  // On a narrow map it stands above or below, a little apart: the area is still seen.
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
