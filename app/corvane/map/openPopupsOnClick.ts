import type Handle from 'toolkit/Handle'
import ScreenPoint from '../geometry/ScreenPoint'
import type Graphic from '../graphic'
import type CorvaneMap from '../map'
import PopupBase from '../PopupBase'
import type { MapPointerEvent } from './events'

/** Opens the pop-up of what a click hits, as long as the map's switch for it is on. */
export default function openPopupsOnClick(map: CorvaneMap): Handle {
  return map.on('click', (event) => openPopupOfClick.call(map, event))
}

/** What the map does with a click; called on the map. */
export function openPopupOfClick(this: CorvaneMap, event: MapPointerEvent): void {
  if (this.showInfoWindowOnClick) void openPopup(this, event)
}

/** Each map's last click: answers to an earlier one open nothing. */
const lastClick = new WeakMap<CorvaneMap, MapPointerEvent>()

async function openPopup(map: CorvaneMap, event: MapPointerEvent): Promise<void> {
  const { infoWindow } = map
  const { mapPoint } = event
  // A click that a program tells of may know its place alone.
  const pixel = event.screenPoint ?? map.toScreen(mapPoint)
  lastClick.set(map, event)
  const isLate = () => lastClick.get(map) !== event || map.infoWindow !== infoWindow || map.destroyed
  const hits = hitsOf(map, pixel, event.pointerType)
  const layers = [...map.layerIds].reverse().flatMap((id) => map.getLayer(id) ?? [])
  const answers = layers
    .filter((layer) => !layer.suspended && layer._isShownAt(pixel))
    .flatMap((layer) => layer._featuresAt(mapPoint) ?? [])
  // With nothing at hand the window waits until there is something to say.
  if (!hits.length) infoWindow.hide()
  if (!hits.length && !answers.length) return
  if (infoWindow instanceof PopupBase) {
    infoWindow.setFeatures([...hits, ...answers])
    if (hits.length || ((await firstFound(answers)) && !isLate())) infoWindow.show(mapPoint)
    return
  }
  const feature = hits[0] ?? (await firstFound(answers))
  if (!feature || isLate()) return
  const [title, content] = await Promise.all([feature.getTitle(), feature.getContent()])
  if (isLate()) return
  infoWindow.setTitle(title)
  infoWindow.setContent(content)
  infoWindow.show(mapPoint)
}

/** Pixels around a click in which a feature still counts, tried in turn; a finger is broader than a mouse. */
const reaches = { mouse: [0, 4], pen: [0, 4], touch: [0, 8, 16] }

/** The features under a click that have a pop-up, the topmost first; else those nearest to it. */
function hitsOf(map: CorvaneMap, { x, y }: ScreenPoint, pointerType: string): Graphic[] {
  for (const reach of reaches[pointerType as keyof typeof reaches] ?? [0]) {
    const found = new Set<Graphic>()
    for (let turn = 0; turn < (reach ? 8 : 1); turn++) {
      const angle = (turn / 4) * Math.PI
      const pixel = new ScreenPoint(x + reach * Math.cos(angle), y + reach * Math.sin(angle))
      for (const graphic of map._graphicsAt(pixel)) if (graphic.getInfoTemplate()) found.add(graphic)
    }
    if (found.size) return [...found]
  }
  return []
}

/** The first feature of any answer, as soon as one has come. */
function firstFound(answers: Promise<Graphic[]>[]): Promise<Graphic | undefined> {
  return Promise.any(
    answers.map(async (answer) => {
      const [first] = await answer
      if (!first) throw new Error('Nothing there.')
      return first
    }),
  ).catch(() => undefined)
}
