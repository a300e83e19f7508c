import type { AppConfig, ConfigElement, GroupElement, Position, WidgetElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { reCreateObject } from 'kesto/utils/values'
import readAuthoredContent, {
  findHiddenMenuTools,
  getNextIndex,
  hasMenu,
  isGroup,
  isHidden,
  isLarge,
  isMenu,
  isThemeWidget,
  notInMenu,
  removeUnfitSlots,
  sortByIndex,
  toPoolId,
} from './authored'

/** A layout in a theme's folder. */
export type Layout = Pick<AppConfig, 'widgetOnScreen'> &
  Partial<AppConfig> & { mobileLayout?: { widgetOnScreen?: { widgets: { position?: Position }[] } } }

/** A slot on the map, with the tool that is there and its position on a phone. */
type Slot = Partial<WidgetElement> & { phonePosition?: Position }

/** The zoom buttons are as tall as two icons. */
const zoomSlider = 'widgets/ZoomSlider/Widget'
const overviewMap = 'widgets/OverviewMap/Widget'

/**
 * Returns the application in another layout, whose widgets need their manifests. It keeps everything that its author
 * made, and nothing else. The layout determines where the tools are, and which header, footer, and menu surround them.
 */
export default function applyLayout<Config extends AppConfig>(config: Config, layoutConfig: Layout): Config {
  const layout = reCreateObject(layoutConfig)
  // The IDs that the layout's widgets were given may already be those of the application's tools.
  shared.visitElement(layout as AppConfig, (element) => delete (element as Partial<ConfigElement>).id)
  const { menu, map: mapTools, groups, themeWidgets } = readAuthoredContent(config)
  const isMenuShown = hasMenu(layout)
  const mapToolIds = new Set(mapTools.map(({ id }) => id))
  for (const tool of mapTools) tool.index = isMenuShown ? undefined : notInMenu
  const icons = isMenuShown ? [] : menu.flatMap(getVisibleTools)
  const menuSettings = themeWidgets.find(isMenu)?.config

  /** A theme's own widgets are always included, with the author's changes to them. */
  const findTool = (slot: Partial<WidgetElement>, ...tools: WidgetElement[][]) =>
    isThemeWidget(slot)
      ? ({ ...slot, ...takeTool(slot, themeWidgets) } as WidgetElement)
      : takeTool(slot, ...tools)
  const slots = getSlots(layout).flatMap((slot): Slot | [] => {
    const { uri, position, phonePosition } = slot
    if (!uri) return slot
    const tool = findTool(slot, mapTools, icons)
    if (!tool) return []
    return { ...tool, ...(isMenu(slot) && menuSettings && { config: menuSettings }), position, phonePosition }
  })
  const panels = (layout.widgetOnScreen.groups ?? []).map((group) => ({
    ...group,
    widgets: group.widgets.flatMap((slot) => findTool(slot, isMenuShown ? mapTools : icons) ?? []),
  }))
  // Some menus contain the tools for navigation and search.
  const embedded = (layout.widgetPool?.widgets ?? []).flatMap((slot) => {
    const tool = findTool(slot, mapTools)
    delete tool?.position
    return tool ? { ...tool, isPreconfiguredInTheme: true } : []
  })
  for (const tool of fillSlots(slots, [...mapTools, ...icons.map(withIcon)]))
    if (mapToolIds.has(tool.id)) addSlot(slots, tool, findNextPosition)

  const shownIds = new Set([...slots, ...panels.flatMap(({ widgets }) => widgets)].map(({ id }) => id))
  const withPoolId = (tool: WidgetElement) =>
    shownIds.has(tool.id) ? { ...tool, id: toPoolId(tool.id) } : tool
  // The index of a tool on the map shows that it belongs to the menu, so the pool doesn't need it, too. It still keeps
  // tools in groups, and those that normally open without a panel.
  const pool = menu.flatMap((entry) => {
    if (isGroup(entry)) return { ...entry, widgets: entry.widgets.map(withPoolId) }
    return shownIds.has(entry.id) && entry.inPanel !== false ? [] : withPoolId(entry)
  })
  const entries = sortByIndex([...pool, ...embedded])
  const forOtherThemes = themeWidgets.filter(
    (widget) => isHidden(widget) || (widget.config && !(isMenuShown && isMenu(widget))),
  )
  const allGroups = [...panels.filter(({ widgets }) => widgets.length), ...groups]
  if (forOtherThemes.length) allGroups.push({ id: 'otherThemes', visible: false, widgets: forOtherThemes })
  const widgets = entries.filter((entry): entry is WidgetElement => !isGroup(entry))
  const result = {
    ...config,
    map: { ...config.map, ...layout.map },
    mobileLayout: layout.mobileLayout,
    widgetOnScreen: { ...layout.widgetOnScreen, groups: allGroups },
    widgetPool: { ...layout.widgetPool, widgets, groups: entries.filter(isGroup) },
  }
  setSlots(result, slots)
  return result
}

function getVisibleTools(entry: WidgetElement | GroupElement): WidgetElement[] {
  if (isHidden(entry)) return []
  return isGroup(entry) ? entry.widgets.filter((tool) => !isHidden(tool)) : [entry]
}

/** A tool that a menu opens without a panel also gets an icon. Otherwise, it would always be open on the map. */
function withIcon(tool: WidgetElement): WidgetElement {
  return tool.inPanel === false ? { ...tool, closeable: true } : tool
}

/** Removes a slot's tool from the lists, because each tool is only in one slot. */
function takeTool({ uri }: Partial<WidgetElement>, ...lists: WidgetElement[][]): WidgetElement | undefined {
  const isMatch = (tool: WidgetElement) => tool.uri === uri
  const tools = lists.find((list) => list.some(isMatch))
  return tools?.splice(tools.findIndex(isMatch), 1)[0]
}

function getSlots({ widgetOnScreen, mobileLayout }: Layout): Slot[] {
  const phoneWidgets = mobileLayout?.widgetOnScreen?.widgets
  const getPhonePosition = (index: number) =>
    Array.isArray(phoneWidgets) ? phoneWidgets[index]?.position : undefined
  return (widgetOnScreen.widgets ?? []).map((widget, index) => ({
    ...widget,
    phonePosition: getPhonePosition(index),
  }))
}

function setSlots({ widgetOnScreen, mobileLayout }: Layout, slots: Slot[]): void {
  widgetOnScreen.widgets = slots.map(
    ({ phonePosition: _phonePosition, ...widget }) => widget as WidgetElement,
  )
  const phoneSection = mobileLayout?.widgetOnScreen
  if (Array.isArray(phoneSection?.widgets))
    phoneSection.widgets = slots.map(({ phonePosition, position }) => ({
      position: phonePosition ?? position,
    }))
}

/** Adds a tool to the map: in the first free slot, or else in line with the buttons at the edge. */
export function addToMap(config: Layout, tool: Partial<WidgetElement>): void {
  // Older files may still have free slots that don't suit other tools.
  removeUnfitSlots(config)
  const slots = getSlots(config)
  // In a theme without a menu, tools on the map belong to the next theme's menu.
  const index = hasMenu(config) ? {} : { index: getNextIndex(config) }
  for (const remaining of fillSlots(slots, [{ ...index, ...tool }]))
    addSlot(slots, remaining, findNextPosition)
  setSlots(config, slots)
}

/** Adds a menu tool to the map that isn't shown, because the theme has no menu. Returns false if there is none. */
export function addMenuToolToMap(config: AppConfig, id: string): boolean {
  const tool = findHiddenMenuTools(config).find((other) => other.id === id)
  if (!tool) return false
  delete tool.visible
  for (const group of config.widgetPool.groups ?? []) {
    if (!isHidden(group) || !group.widgets.includes(tool)) continue
    delete group.visible
    for (const other of group.widgets) if (other !== tool) other.visible = false
  }
  // On the map, the tool's panel opens beside its icon.
  addToMap(config, { ...withIcon(tool), panel: undefined })
  tool.id = toPoolId(id)
  return true
}

/** Puts tools in the free slots, and returns those that are left. */
function fillSlots<Tool extends Partial<WidgetElement>>(slots: Slot[], tools: Tool[]): Tool[] {
  const freeSlots = slots.filter(({ uri }) => !uri)
  const all = tools.map((tool) => (isLarge(tool) ? { ...tool, closeable: true } : tool))
  const others = all.filter((tool) => !isAtEdge(tool) && tool.uri !== overviewMap)
  for (const tool of all.filter(isAtEdge))
    addSlot(slots, tool, () => ({ left: 0, right: 0, relativeTo: 'browser' }))
  for (const { closeable: _closeable, ...tool } of all.filter(({ uri }) => uri === overviewMap))
    addSlot(slots, tool, findFreeCorner)
  // Tools that are wider than an icon, such as a search box, come last, so that they cover no others.
  const wide = others.filter(getWidth)
  const icons = others.filter((tool) => !getWidth(tool))
  const unplaced = icons.splice(Math.max(0, freeSlots.length - wide.length))
  const queue = [...icons, ...wide]
  for (const [n, slot] of freeSlots.entries()) {
    const tool = queue.shift()
    if (!tool) break
    const width = getWidth(tool)
    Object.assign(slot, tool, { position: { ...slot.position, ...(width && { width }) } })
    if (!width) continue
    // At the lower edge, the scale bar is right above the first line, so the next one begins higher.
    const height = slot.position?.bottom === undefined ? iconSpacing : 2 * iconSpacing
    clearLine(
      slot.position!,
      freeSlots.slice(n + 1).map((next) => next.position!),
      height,
    )
    if (!slot.phonePosition) continue
    slot.phonePosition = fitOnPhone(slot.phonePosition, freeSlots[0]?.phonePosition ?? slot.phonePosition)
    clearLine(
      slot.phonePosition,
      freeSlots.slice(n + 1).flatMap((next) => next.phonePosition ?? []),
      iconSpacing + 5,
    )
  }
  return [...unplaced, ...queue]
}

/** Adds a tool at the position that `findPosition` returns. On a phone, that may be another one. */
function addSlot(
  slots: Slot[],
  tool: Partial<WidgetElement>,
  findPosition: (others: Slot[]) => Position,
): void {
  const phoneSlots = slots.map((slot) => ({ ...slot, position: slot.phonePosition ?? slot.position }))
  slots.push({ ...tool, position: findPosition(slots), phonePosition: findPosition(phoneSlots) })
}

/** The attribute table is at the page's edge, unless it opens from an icon. */
function isAtEdge({ uri, closeable }: Slot): boolean {
  return uri === 'widgets/AttributeTable/Widget' && !closeable
}

/** The overview map is always in a corner, even if none is free. */
function findFreeCorner(slots: Slot[]): Position {
  const corners = [
    ['right', 'top'],
    ['left', 'top'],
    ['right', 'bottom'],
    ['left', 'bottom'],
  ] as const
  const positions = slots.flatMap(({ position }) =>
    position?.relativeTo === 'browser' ? [] : (position ?? []),
  )
  // The icons in a bar are often in the center.
  const isBar = ({ left, right }: Position) => left !== undefined && right !== undefined
  // On a phone, a tool with a calculated width reaches from one side to the other.
  const isNear = (position: Position, [side, edge]: (typeof corners)[number]) =>
    Number(position[edge]) < iconSpacing &&
    (Number(position[side]) < iconSpacing || typeof position.width === 'string')
  const findFree = (others: Position[]) =>
    corners.find((corner) => !others.some((position) => isNear(position, corner)))
  const [side, edge] =
    findFree(positions) ?? findFree(positions.filter((position) => !isBar(position))) ?? corners[0]
  return { [side]: 0, [edge]: 0, relativeTo: 'map' }
}

/** The distance from one icon to the next, in pixels. */
const iconSpacing = 45

/** Puts a wide tool beside the icons if there are only a few, or else in the next line, aligned with the first one. */
function fitOnPhone(position: Position, first: Position): Position {
  const { side, edge } = getAnchors(position)
  if (Number(position[side]) < 100) return { ...position, width: 'calc(100vw - 120px)' }
  const width = `calc(100vw - ${Number(first[side]) + 65}px)`
  return { [side]: first[side], [edge]: Number(position[edge]) + iconSpacing, width }
}

/** Moves the slots that a wide tool would cover to the next line, and shifts the lines after it. */
function clearLine(wide: Position, positions: Position[], height: number): void {
  const { side, edge } = getAnchors(wide)
  const inSameLine = positions.filter((position) => position[edge] === wide[edge])
  if (!inSameLine.length) return
  for (const position of positions)
    if (Number(position[edge]) >= Number(wide[edge])) position[edge] = Number(position[edge]) + height
  for (const [n, position] of inSameLine.entries()) position[side] = Number(wide[side]) + n * iconSpacing
}

function getAnchors(position: Position) {
  const side = position.left === undefined ? 'right' : 'left'
  const edge = position.top === undefined ? 'bottom' : 'top'
  return { side, edge } as const
}

function findNextPosition(slots: Slot[]): Position {
  const isButton = ({ uri = '', position = {} }: Slot) =>
    position.relativeTo !== 'browser' &&
    !position.width &&
    position.top !== undefined &&
    uri !== overviewMap &&
    !uri.startsWith('themes/')
  const { position: first = { left: 10 } } = slots.find(isButton) ?? {}
  const { side } = getAnchors(first)
  const inLine = slots.filter(
    ({ position }) =>
      position?.top !== undefined && Math.abs(Number(position[side]) - Number(first[side])) < 20,
  )
  const ends = inLine.map(
    ({ uri, position }) => Number(position!.top) + (uri === zoomSlider ? 80 : iconSpacing),
  )
  return { [side]: first[side], top: Math.max(10, ...ends), relativeTo: 'map' }
}

/** A search box always has the width that it needs, wherever it was before. */
function getWidth({ uri, position }: Slot): number | string | undefined {
  return uri === 'widgets/Search/Widget' ? 320 : position?.width
}
