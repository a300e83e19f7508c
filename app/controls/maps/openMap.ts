import { createWebMap } from 'kesto/utils/layers'
import make from 'toolkit/make'

/** Opens a web map from the portal for controls that need one. The map is drawn off screen. */
export default function openMap(itemId: string) {
  const element = make('div')
  element.style.cssText = 'position: fixed; inset-block-start: -9999px; inline-size: 300px; block-size: 200px'
  document.body.append(element)
  return createWebMap(`${location.origin}/portal`, itemId, element)
}
