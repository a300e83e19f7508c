import type Handle from 'toolkit/Handle'
import type Graphic from '../graphic'
import type CorvaneMap from '../map'
import PopupBase from '../PopupBase'
import type { MapPointerEvent } from './events'

/** Opens the pop-up of what a click hits, as long as the map's switch for it is on. */
export default function openPopupsOnClick(map: CorvaneMap): Handle {
  return map.on('click', (event) => {
    if (map.showInfoWindowOnClick) void openPopup(map, event)
  })
}

async function openPopup(map: CorvaneMap, { screenPoint, mapPoint }: MapPointerEvent): Promise<void> {
  const { infoWindow } = map
  const hits = map._graphicsAt(screenPoint).filter((graphic) => graphic.getInfoTemplate())
  const layers = [...map.layerIds].reverse().flatMap((id) => map.getLayer(id) ?? [])
  const answers = layers
    .filter((layer) => !layer.suspended)
    .flatMap((layer) => layer._featuresAt(mapPoint) ?? [])
  if (!hits.length && !answers.length) {
    infoWindow.hide()
    return
  }
  if (infoWindow instanceof PopupBase) {
    infoWindow.setFeatures([...hits, ...answers])
    // With nothing at hand the window waits until there is something to say.
    if (!hits.length && !(await firstFound(answers))) return
    infoWindow.show(mapPoint)
    return
  }
  const feature = hits[0] ?? (await firstFound(answers))
  if (!feature) return
  infoWindow.setTitle(await feature.getTitle())
  infoWindow.setContent(await feature.getContent())
  infoWindow.show(mapPoint)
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
