import representativePoint from '../geometry/representativePoint'
import type Graphic from '../graphic'
import type CorvaneMap from '../map'
import PopupBase from '../PopupBase'
import goTo, { type GoToOptions } from './goTo'

/** Goes to features, and opens the map's pop-up for them. */
export default async function showFeatures(
  map: CorvaneMap,
  features: Graphic[],
  options?: GoToOptions,
): Promise<void> {
  await goTo(map, features, options)
  await openPopupFor(map, features)
}

/** Opens the map's pop-up at the first of several features, to page through them. Without features, it closes. */
export async function openPopupFor(map: CorvaneMap, features: Graphic[]): Promise<void> {
  const { infoWindow } = map
  const [first] = features
  if (!first) {
    infoWindow.hide()
    return
  }
  if (infoWindow instanceof PopupBase) infoWindow.setFeatures(features)
  else {
    const [title, content] = await Promise.all([first.getTitle(), first.getContent()])
    infoWindow.setTitle(title).setContent(content)
  }
  const anchor = representativePoint(first.geometry)
  if (anchor) infoWindow.show(anchor)
}
