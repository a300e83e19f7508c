import type Handle from 'toolkit/Handle'
import { fillTemplate } from 'toolkit/template'
import ScreenPoint from '../geometry/ScreenPoint'
import type Graphic from '../graphic'
import type Layer from '../layers/layer'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import PopupBase from '../PopupBase'
import type { MapPointerEvent } from './events'
import sortNearestFirst from './sortNearestFirst'
import { areClicksTaken } from './takeClicks'

/**
 * Timeouts in milliseconds. Responses within `loadingIndicator` need no loading indicator, those within `grouping` are
 * sorted as one list, and a layer that takes longer than `response` has failed.
 */
const timeouts = { loadingIndicator: 300, grouping: 1200, response: 15_000 }

/** Opens a pop-up for what a click hits, as long as the map's switch for it is on. */
export default function openPopupsOnClick(map: CorvaneMap): Handle {
  return map.on('click', (event) => openPopupAtClick.call(map, event))
}

/** The map's own click handler, to be called with the map as `this`. */
export function openPopupAtClick(this: CorvaneMap, event: MapPointerEvent): void {
  if (this.showInfoWindowOnClick && !areClicksTaken(this)) void openPopup(this, event)
}

/** Each map's last click. Responses to earlier clicks don't open a pop-up. */
const lastClicks = new WeakMap<CorvaneMap, MapPointerEvent>()

async function openPopup(map: CorvaneMap, event: MapPointerEvent): Promise<void> {
  const { infoWindow } = map
  const { mapPoint } = event
  // An event that code has fired may have nothing but a `mapPoint`.
  const pixel = event.screenPoint ?? map.toScreen(mapPoint)
  lastClicks.set(map, event)
  const clickedAt = performance.now()
  const isInterrupted = () => map.infoWindow !== infoWindow || map.destroyed || areClicksTaken(map, clickedAt)
  const isOutdated = () => lastClicks.get(map) !== event || isInterrupted()
  const hits = findHits(map, pixel, event.pointerType)
  const layers = [...map.layerIds].reverse().flatMap((id) => map.getLayer(id) ?? [])
  const responses = layers
    .filter((layer) => !layer.suspended && layer._isShownAt(pixel))
    .flatMap((layer) => (layer._featuresAt(mapPoint) ?? []).map((response) => awaitFeatures(layer, response)))
  const resolution = map.getResolution()
  const [first, ...later] = groupResponses(responses, (lists) =>
    sortNearestFirst(lists, mapPoint, resolution),
  )
  const isKeyboardClick = event.pointerType === 'keyboard'
  // Without a graphic to show right away, the pop-up stays closed until a layer has responded.
  if (!hits.length) infoWindow.hide()
  if (!hits.length && !responses.length && !isKeyboardClick) return
  if (infoWindow instanceof PopupBase) {
    infoWindow.setFeatures([...hits, first!, ...later])
    infoWindow.tryAgain = () => void openPopup(map, event)
    if (!hits.length && !isKeyboardClick) {
      const found = await Promise.race([first, wait(timeouts.loadingIndicator)])
      if (isOutdated() || (found && !found.length && !infoWindow.failures.length)) return
    }
    infoWindow.show(mapPoint)
  } else {
    const feature = hits[0] ?? (await first)?.[0]
    if (!feature || isOutdated()) return
    const [title, content] = await Promise.all([feature.getTitle(), feature.getContent()])
    if (isOutdated()) return
    infoWindow.setTitle(title)
    infoWindow.setContent(content)
    infoWindow.show(mapPoint)
  }
  if (isKeyboardClick) infoWindow.focus()
}

/**
 * How far from a click features are still hit, in pixels. The distances are tried in order, and are larger for fingers.
 */
const hitDistances = { mouse: [0, 4], pen: [0, 4], touch: [0, 8, 16], keyboard: [0, 8, 16] }

/** The features with a pop-up that a click hits, from top to bottom, or else those nearest to it. */
function findHits(map: CorvaneMap, { x, y }: ScreenPoint, pointerType: string): Graphic[] {
  let polygons: Graphic[] | undefined
  for (const distance of hitDistances[pointerType as keyof typeof hitDistances] ?? [0]) {
    const found = new Set<Graphic>()
    for (let step = 0; step < (distance ? 8 : 1); step++) {
      const angle = (step / 4) * Math.PI
      const pixel = new ScreenPoint(x + distance * Math.cos(angle), y + distance * Math.sin(angle))
      for (const graphic of map._graphicsAt(pixel)) {
        // Ignore graphics without a pop-up, such as the transparent area around a searched location.
        if (!graphic.getInfoTemplate()) continue
        // A tap on a polygon isn't meant for markers that are hidden under this or another polygon.
        if (polygons && graphic.geometry?.type === 'polygon') break
        for (const feature of graphic.getLayer()?._popupFeaturesOf(graphic) ?? []) found.add(feature)
      }
    }
    const hits = distance
      ? sortNearestFirst([[...found]], map.toMap({ x, y }), map.getResolution())
      : [...found]
    const markersAndLines = hits.filter(({ geometry }) => geometry?.type !== 'polygon')
    if (polygons) return [...markersAndLines, ...polygons]
    if (!hits.length) continue
    // A tap close to a marker or line is meant for that, even if it also hits a polygon.
    if (distance || markersAndLines.length || pointerType !== 'touch') return hits
    polygons = hits
  }
  return []
}

/** Rejects with the layer's name if the request fails or takes too long. */
async function awaitFeatures(layer: Layer, response: Promise<Graphic[]>): Promise<Graphic[]> {
  const features = await Promise.race([response.catch((error: Error) => error), wait(timeouts.response)])
  if (Array.isArray(features)) return features
  const name = layer.title || layer.name || layer.id
  throw new Error(fillTemplate(jsapi.widgets.popup.NLS_noAnswer, { name }), { cause: features })
}

/**
 * The first promise has all quick responses, sorted as one list, and never rejects. The others have what each response
 * adds to it later, and reject if it fails.
 */
function groupResponses(
  responses: Promise<Graphic[]>[],
  sort: (lists: Graphic[][]) => Graphic[],
): Promise<Graphic[]>[] {
  const lists = responses.map((): Graphic[] => [])
  const nonEmpty = responses.map(async (response, index) => {
    lists[index] = await response
    if (!lists[index].length) throw new Error('Nothing there.')
  })
  const anyFound = Promise.any(nonEmpty).catch(() => undefined)
  const first = (async () => {
    const all = Promise.allSettled(responses)
    await Promise.race([all, wait(timeouts.grouping)])
    if (!lists.some(({ length }) => length)) await anyFound
    return sort([...lists])
  })()
  const later = responses.map(async (response) => {
    const features = await response
    const grouped = await first
    return features.filter((feature) => !grouped.includes(feature))
  })
  // Avoids "unhandled rejections": an info window for a single feature ignores these promises.
  for (const response of later) response.catch(() => undefined)
  return [first, ...later]
}

function wait(milliseconds: number): Promise<undefined> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds, undefined))
}
