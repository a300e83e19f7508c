import type { Position } from './AppConfig'
import type BaseWidgetPanel from './BaseWidgetPanel'
import type { PhonePosition } from './PanelManager'
import { getPositionStyle } from './utils/position'

/** The element that positions of this kind are measured in: the map's, or the whole layout's. */
export function containerOf(position: Position): HTMLElement {
  return elementOf(position.relativeTo === 'map' ? kestoConfig.mapId : kestoConfig.layoutId)
}

function elementOf(id: string): HTMLElement {
  const element = document.getElementById(id)
  if (!element) throw new Error(`The page has no element "${id}".`)
  return element
}

/** Puts an element where a position record says, in a container that may be given by its id. */
export function place(
  node: HTMLElement,
  position: Position,
  given: HTMLElement | string = containerOf(position),
): void {
  const container = typeof given === 'string' ? elementOf(given) : given
  if (node.parentElement !== container) container.append(node)
  Object.assign(node.style, getPositionStyle(position), { position: 'absolute' })
}

/**
 * What has its place from one side of the map leaves the buttons at the other side in view, however small it is.
 * A header isn't among them, and a share of the map's width says for itself what it leaves.
 */
export function widthLeft({ left, right, width, relativeTo }: Position): string {
  const from = left ?? right
  if (!width || typeof from !== 'number' || (left !== undefined && right !== undefined)) return ''
  if (relativeTo === 'browser' || String(width).includes('%')) return ''
  return `calc(100% - ${from + 55}px - var(--clear-left, 0px) - var(--clear-right, 0px))`
}

/** Gives a panel a place of its own making; its layer, and that it lies on top while active, stay. */
export function layOut(panel: BaseWidgetPanel, container: HTMLElement, place: PhonePosition): void {
  const { borderRadiusStyle, contentHeight: _, ...position } = place
  const { zIndex } = panel.position
  if (panel.domNode.parentElement !== container) container.append(panel.domNode)
  Object.assign(
    panel.domNode.style,
    { position: 'absolute' },
    getPositionStyle(zIndex === undefined ? position : { ...position, zIndex }),
    borderRadiusStyle,
  )
  if (panel.state === 'active' && panel.moveTopOnActive) raise(panel)
}

/** A phone on its side: the panel beside the map leaves what stands above the map, such as a header, in reach. */
export function belowHeader(place: PhonePosition): PhonePosition {
  const map = document.getElementById(kestoConfig.mapId)
  return place.top === 0 && place.left ? { ...place, top: map?.offsetTop ?? 0 } : place
}

/** The layer that an element lies on while it isn't active. */
export function restoreLayer(owner: { domNode: HTMLElement; position?: Position }): void {
  owner.domNode.style.zIndex = String(owner.position?.zIndex ?? 'auto')
}

/** Above everything else of its kind. */
export function raise(owner: { domNode: HTMLElement }): void {
  owner.domNode.style.zIndex = '101'
}
