import type { LiveAppConfig, Position } from './AppConfig'
import type BaseWidgetPanel from './BaseWidgetPanel'
import type { PhonePosition } from './PanelManager'
import { getPositionStyle } from './utils/position'

/** The element that a position refers to: the map's, or the whole layout's. */
export function containerOf(position: Position): HTMLElement {
  return elementOf(position.relativeTo === 'map' ? kestoConfig.mapId : kestoConfig.layoutId)
}

function elementOf(id: string): HTMLElement {
  const element = document.getElementById(id)
  if (!element) throw new Error(`The page has no element "${id}".`)
  return element
}

/** The tools that are always on the page, with their indexes in the configuration. */
const toolIndexes = new WeakMap<Element, number>()

/** Makes `addToPage` put a tool where the configuration lists this element. Call this before the tool is added. */
export function keepInOrder(node: HTMLElement, { id }: { id: string }, config?: LiveAppConfig): void {
  const { widgets = [], groups = [] } = config?.widgetOnScreen ?? {}
  const ids = [...widgets, ...groups].map((element) => element.id)
  if (ids.includes(id)) toolIndexes.set(node, ids.indexOf(id))
}

/**
 * Adds an element to a container, unless it is already there. Whichever tool loads first, the Tab key and screen readers
 * always go through them in the same order.
 */
export function addToPage(node: HTMLElement, container: HTMLElement): void {
  if (node.parentElement === container) return
  const index = toolIndexes.get(node) ?? Number.POSITIVE_INFINITY
  const next = [...container.children].find((other) => toolIndexes.get(other)! > index)
  container.insertBefore(node, next ?? null)
}

/** Moves an element to a position in a container, which can be given by its ID. */
export function positionElement(
  node: HTMLElement,
  position: Position,
  containerOrId: HTMLElement | string = containerOf(position),
): void {
  const container = typeof containerOrId === 'string' ? elementOf(containerOrId) : containerOrId
  addToPage(node, container)
  Object.assign(node.style, getPositionStyle(position), { position: 'absolute' })
}

/**
 * The largest width for an element at one side of the map, so that the buttons at the other side stay visible on small
 * maps. There is no limit for headers, and for widths in percent.
 */
export function getMaxWidth({ left, right, width, relativeTo }: Position): string {
  const offset = left ?? right
  if (!width || typeof offset !== 'number' || (left !== undefined && right !== undefined)) return ''
  if (relativeTo === 'browser' || String(width).includes('%')) return ''
  return `calc(100% - ${offset + 55}px - var(--clear-left, 0px) - var(--clear-right, 0px))`
}

/**
 * Moves a panel to a location other than the configured one. It keeps its z-index, and stays on top while it is active.
 */
export function movePanel(
  panel: BaseWidgetPanel,
  container: HTMLElement,
  phonePosition: PhonePosition,
): void {
  const { borderRadiusStyle, contentHeight: _, ...position } = phonePosition
  const { zIndex } = panel.position
  addToPage(panel.domNode, container)
  Object.assign(
    panel.domNode.style,
    { position: 'absolute' },
    getPositionStyle(zIndex === undefined ? position : { ...position, zIndex }),
    borderRadiusStyle,
  )
  if (panel.state === 'active' && panel.moveTopOnActive) raise(panel)
}

/** On phones in landscape, moves a panel at the side below whatever is above the map, such as a header. */
export function belowHeader(position: PhonePosition): PhonePosition {
  const map = document.getElementById(kestoConfig.mapId)
  return position.top === 0 && position.left ? { ...position, top: map?.offsetTop ?? 0 } : position
}

/** Resets an element to the z-index that it has while it isn't active. */
export function restoreZIndex(owner: { domNode: HTMLElement; position?: Position }): void {
  owner.domNode.style.zIndex = String(owner.position?.zIndex ?? 'auto')
}

/** Puts an element above all others of its kind. */
export function raise(owner: { domNode: HTMLElement }): void {
  owner.domNode.style.zIndex = '101'
}
