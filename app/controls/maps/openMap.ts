import { createWebMap } from 'kesto/utils/layers'
import make from 'toolkit/make'

/** A web map of the portal for controls that need one; it is drawn where nobody looks. */
export default function openMap(itemId: string) {
  const element = make('div')
  element.style.cssText = 'position: fixed; inset-block-start: -9999px; inline-size: 300px; block-size: 200px'
  document.body.append(element)
  return createWebMap(`${location.origin}/portal`, itemId, element)
}
