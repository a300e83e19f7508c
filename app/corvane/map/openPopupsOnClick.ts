import type Handle from 'toolkit/Handle'
import { fillTemplate } from 'toolkit/template'
import ScreenPoint from '../geometry/ScreenPoint'
import type Graphic from '../graphic'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import PopupBase from '../PopupBase'
import type { MapPointerEvent } from './events'
import nearestFirst from './nearestFirst'
import { areClicksTaken } from './takeClicks'

/**
 * Timeouts in milliseconds. Responses within `sign` need no loading indicator, those within `together` are sorted as
 * one list, and a layer that takes longer than `answer` has failed.
 */
const patience = { sign: 300, together: 1200, answer: 15_000 }

/** Opens a pop-up for what a click hits, as long as the map's switch for it is on. */
export default function openPopupsOnClick(map: CorvaneMap): Handle {
  return map.on('click', (event) => openPopupOfClick.call(map, event))
}

/** The map's own click handler, to be called with the map as `this`. */
export function openPopupOfClick(this: CorvaneMap, event: MapPointerEvent): void {
  if (this.showInfoWindowOnClick && !areClicksTaken(this)) void openPopup(this, event)
}

/** Each map's last click. Responses to earlier clicks don't open a pop-up. */
const lastClick = new WeakMap<CorvaneMap, MapPointerEvent>()

async function openPopup(map: CorvaneMap, event: MapPointerEvent): Promise<void> {
  const { infoWindow } = map
  const { mapPoint } = event
  // An event that code has fired may have nothing but a `mapPoint`.
  const pixel = event.screenPoint ?? map.toScreen(mapPoint)
  lastClick.set(map, event)
  const time = performance.now()
  const isElsewhere = () => map.infoWindow !== infoWindow || map.destroyed || areClicksTaken(map, time)
  const isLate = () => lastClick.get(map) !== event || isElsewhere()
  const hits = hitsOf(map, pixel, event.pointerType)
  const layers = [...map.layerIds].reverse().flatMap((id) => map.getLayer(id) ?? [])
  const answers = layers
    .filter((layer) => !layer.suspended && layer._isShownAt(pixel))
    .flatMap((layer) => (layer._featuresAt(mapPoint) ?? []).map((answer) => answerOf(layer, answer)))
  const resolution = map.getResolution()
  const [first, ...later] = together(answers, (lists) => nearestFirst(lists, mapPoint, resolution))
  const isByKeyboard = event.pointerType === 'keyboard'
  // Without a graphic to show right away, the pop-up stays closed until a layer has responded.
  if (!hits.length) infoWindow.hide()
  if (!hits.length && !answers.length && !isByKeyboard) return
  if (infoWindow instanceof PopupBase) {
    infoWindow.setFeatures([...hits, first!, ...later])
    infoWindow.tryAgain = () => void openPopup(map, event)
    if (!hits.length && !isByKeyboard) {
      const found = await Promise.race([first, wait(patience.sign)])
      if (isLate() || (found && !found.length && !infoWindow.failures.length)) return
    }
    infoWindow.show(mapPoint)
  } else {
    const feature = hits[0] ?? (await first)?.[0]
    if (!feature || isLate()) return
    const [title, content] = await Promise.all([feature.getTitle(), feature.getContent()])
    if (isLate()) return
    infoWindow.setTitle(title)
    infoWindow.setContent(content)
    infoWindow.show(mapPoint)
  }
  if (isByKeyboard) infoWindow.focus()
}

/**
 * How far from a click features are still hit, in pixels. The distances are tried in order, and are larger for fingers.
 */
const reaches = { mouse: [0, 4], pen: [0, 4], touch: [0, 8, 16], keyboard: [0, 8, 16] }

/** The features with a pop-up that a click hits, from top to bottom, or else those nearest to it. */
function hitsOf(map: CorvaneMap, { x, y }: ScreenPoint, pointerType: string): Graphic[] {
  let areas: Graphic[] | undefined
  for (const reach of reaches[pointerType as keyof typeof reaches] ?? [0]) {
    const found = new Set<Graphic>()
    for (let turn = 0; turn < (reach ? 8 : 1); turn++) {
      const angle = (turn / 4) * Math.PI
      const pixel = new ScreenPoint(x + reach * Math.cos(angle), y + reach * Math.sin(angle))
      for (const graphic of map._graphicsAt(pixel)) {
        // Ignore graphics without a pop-up, such as the transparent area around a searched location.
        if (!graphic.getInfoTemplate()) continue
        // A tap on a polygon isn't meant for markers that are hidden under this or another polygon.
        if (areas && graphic.geometry?.type === 'polygon') break
        found.add(graphic)
      }
    }
    const hits = reach ? nearestFirst([[...found]], map.toMap({ x, y }), map.getResolution()) : [...found]
    const marks = hits.filter(({ geometry }) => geometry?.type !== 'polygon')
    if (areas) return [...marks, ...areas]
    if (!hits.length) continue
    // A tap close to a marker or line is meant for that, even if it also hits a polygon.
    if (reach || marks.length || pointerType !== 'touch') return hits
    areas = hits
  }
  return []
}

/** Rejects with the layer's name if the request fails or takes too long. */
async function answerOf(layer: Layer, answer: Promise<Graphic[]>): Promise<Graphic[]> {
  const features = await Promise.race([answer.catch((error: Error) => error), wait(patience.answer)])
  if (Array.isArray(features)) return features
  const name = layer.title || layer.name || layer.id
  throw new Error(fillTemplate(jsapi.widgets.popup.NLS_noAnswer, { name }), { cause: features })
}

/**
 * The first promise has all quick responses, sorted as one list, and never rejects. The others have what each response
 * adds to it later, and reject if it fails.
 */
function together(
  answers: Promise<Graphic[]>[],
  sort: (lists: Graphic[][]) => Graphic[],
): Promise<Graphic[]>[] {
  const lists = answers.map((): Graphic[] => [])
  const found = answers.map(async (answer, index) => {
    lists[index] = await answer
    if (!lists[index].length) throw new Error('Nothing there.')
  })
  const something = Promise.any(found).catch(() => undefined)
  const first = (async () => {
    const all = Promise.allSettled(answers)
    await Promise.race([all, wait(patience.together)])
    if (!lists.some(({ length }) => length)) await something
    return sort([...lists])
  })()
  const later = answers.map(async (answer) => {
    const features = await answer
    const listed = await first
    return features.filter((feature) => !listed.includes(feature))
  })
  // Avoids "unhandled rejections": an info window for a single feature ignores these promises.
  for (const answer of later) answer.catch(() => undefined)
  return [first, ...later]
}

function wait(milliseconds: number): Promise<undefined> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds, undefined))
}
