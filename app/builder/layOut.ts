import type { AppConfig, ConfigElement, GroupElement, Position, WidgetElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { reCreateObject } from 'kesto/utils/values'
import read, {
  dropUnfit,
  hasMenu,
  inOrder,
  inPool,
  isGroup,
  isHidden,
  isLarge,
  isMenu,
  isOfTheme,
  lastPlace,
  notInMenu,
  waitingIn,
} from './made'

/** A layout in a theme's folder. */
export type Layout = Pick<AppConfig, 'widgetOnScreen'> &
  Partial<AppConfig> & { mobileLayout?: { widgetOnScreen?: { widgets: { position?: Position }[] } } }

/** A place on the map, with the tool that is there and its position on a phone. */
type Place = Partial<WidgetElement> & { small?: Position }

/** The zoom buttons are as high as two icons. */
const zoom = 'widgets/ZoomSlider/Widget'
const overview = 'widgets/OverviewMap/Widget'

/**
 * Returns the application in another layout, whose widgets need their manifests. It keeps everything that its author
 * made, and nothing else. The layout determines where the tools are, and which header, footer, and menu surround them.
 */
export default function layOut<Config extends AppConfig>(config: Config, layoutConfig: Layout): Config {
  const layout = reCreateObject(layoutConfig)
  // The IDs that the layout's widgets were given may already be those of the application's tools.
  shared.visitElement(layout as AppConfig, (element) => delete (element as Partial<ConfigElement>).id)
  const { menu, map, groups, ofThemes } = read(config)
  const isMenuShown = hasMenu(layout)
  const ofMap = new Set(map.map(({ id }) => id))
  for (const tool of map) tool.index = isMenuShown ? undefined : notInMenu
  const icons = isMenuShown ? [] : menu.flatMap(shownIn)
  const menuSettings = ofThemes.find(isMenu)?.config

  /** A theme's own widgets are always included, with the author's changes to them. */
  const settle = (place: Partial<WidgetElement>, ...tools: WidgetElement[][]) =>
    isOfTheme(place) ? ({ ...place, ...take(place, ofThemes) } as WidgetElement) : take(place, ...tools)
  const places = placesOf(layout).flatMap((place): Place | [] => {
    const { uri, position, small } = place
    if (!uri) return place
    const tool = settle(place, map, icons)
    if (!tool) return []
    return { ...tool, ...(isMenu(place) && menuSettings && { config: menuSettings }), position, small }
  })
  const panels = (layout.widgetOnScreen.groups ?? []).map((group) => ({
    ...group,
    widgets: group.widgets.flatMap((place) => settle(place, isMenuShown ? map : icons) ?? []),
  }))
  // Some menus contain the tools for navigation and search.
  const held = (layout.widgetPool?.widgets ?? []).flatMap((place) => {
    const tool = settle(place, map)
    delete tool?.position
    return tool ? { ...tool, isPreconfiguredInTheme: true } : []
  })
  for (const tool of fill(places, [...map, ...icons.map(withIcon)]))
    if (ofMap.has(tool.id)) add(places, tool, nextInLine)

  const shown = new Set([...places, ...panels.flatMap(({ widgets }) => widgets)].map(({ id }) => id))
  const keep = (tool: WidgetElement) => (shown.has(tool.id) ? { ...tool, id: inPool(tool.id) } : tool)
  // The index of a tool on the map shows that it belongs to the menu, so the pool doesn't need it, too. It still keeps
  // tools in groups, and those that normally open without a panel.
  const pool = menu.flatMap((entry) => {
    if (isGroup(entry)) return { ...entry, widgets: entry.widgets.map(keep) }
    return shown.has(entry.id) && entry.inPanel !== false ? [] : keep(entry)
  })
  const entries = inOrder([...pool, ...held])
  const waiting = ofThemes.filter((own) => isHidden(own) || (own.config && !(isMenuShown && isMenu(own))))
  const all = [...panels.filter(({ widgets }) => widgets.length), ...groups]
  if (waiting.length) all.push({ id: 'otherThemes', visible: false, widgets: waiting })
  const widgets = entries.filter((entry): entry is WidgetElement => !isGroup(entry))
  const next = {
    ...config,
    map: { ...config.map, ...layout.map },
    mobileLayout: layout.mobileLayout,
    widgetOnScreen: { ...layout.widgetOnScreen, groups: all },
    widgetPool: { ...layout.widgetPool, widgets, groups: entries.filter(isGroup) },
  }
  setPlaces(next, places)
  return next
}

function shownIn(entry: WidgetElement | GroupElement): WidgetElement[] {
  if (isHidden(entry)) return []
  return isGroup(entry) ? entry.widgets.filter((tool) => !isHidden(tool)) : [entry]
}

/** A tool that a menu opens without a panel also gets an icon. Otherwise, it would always be open on the map. */
function withIcon(tool: WidgetElement): WidgetElement {
  return tool.inPanel === false ? { ...tool, closeable: true } : tool
}

/** Removes a place's tool from the lists, because each tool is only in one place. */
function take({ uri }: Partial<WidgetElement>, ...lists: WidgetElement[][]): WidgetElement | undefined {
  const isIt = (tool: WidgetElement) => tool.uri === uri
  const tools = lists.find((list) => list.some(isIt))
  return tools?.splice(tools.findIndex(isIt), 1)[0]
}

function placesOf({ widgetOnScreen, mobileLayout }: Layout): Place[] {
  const onPhone = mobileLayout?.widgetOnScreen?.widgets
  const smallOf = (index: number) => (Array.isArray(onPhone) ? onPhone[index]?.position : undefined)
  return (widgetOnScreen.widgets ?? []).map((widget, index) => ({ ...widget, small: smallOf(index) }))
}

function setPlaces({ widgetOnScreen, mobileLayout }: Layout, places: Place[]): void {
  widgetOnScreen.widgets = places.map(({ small: _small, ...widget }) => widget as WidgetElement)
  const onPhone = mobileLayout?.widgetOnScreen
  if (Array.isArray(onPhone?.widgets))
    onPhone.widgets = places.map(({ small, position }) => ({ position: small ?? position }))
}

/** Adds a tool to the map: in the first free place, or else in line with the buttons at the edge. */
export function putOnMap(config: Layout, tool: Partial<WidgetElement>): void {
  // Older files may still have free places that don't suit other tools.
  dropUnfit(config)
  const places = placesOf(config)
  // In a theme without a menu, tools on the map belong to the next theme's menu.
  const index = hasMenu(config) ? {} : { index: lastPlace(config) }
  for (const left of fill(places, [{ ...index, ...tool }])) add(places, left, nextInLine)
  setPlaces(config, places)
}

/** Adds a tool to the map that waits for a theme with a menu. */
export function showOnMap(config: AppConfig, id: string): boolean {
  const tool = waitingIn(config).find((other) => other.id === id)
  if (!tool) return false
  delete tool.visible
  for (const group of config.widgetPool.groups ?? []) {
    if (!isHidden(group) || !group.widgets.includes(tool)) continue
    delete group.visible
    for (const other of group.widgets) if (other !== tool) other.visible = false
  }
  // On the map, the tool's panel opens beside its icon.
  putOnMap(config, { ...withIcon(tool), panel: undefined })
  tool.id = inPool(id)
  return true
}

/** Puts tools in the free places, and returns those that are left. */
function fill<Tool extends Partial<WidgetElement>>(places: Place[], tools: Tool[]): Tool[] {
  const free = places.filter(({ uri }) => !uri)
  const all = tools.map((tool) => (isLarge(tool) ? { ...tool, closeable: true } : tool))
  const others = all.filter((tool) => !isAtEdge(tool) && tool.uri !== overview)
  for (const tool of all.filter(isAtEdge))
    add(places, tool, () => ({ left: 0, right: 0, relativeTo: 'browser' }))
  for (const { closeable: _closeable, ...tool } of all.filter(({ uri }) => uri === overview))
    add(places, tool, freeCorner)
  // Tools that are wider than an icon, such as a search box, come last, so that they cover no others.
  const wide = others.filter(widthOf)
  const icons = others.filter((tool) => !widthOf(tool))
  const left = icons.splice(Math.max(0, free.length - wide.length))
  const waiting = [...icons, ...wide]
  for (const [n, place] of free.entries()) {
    const tool = waiting.shift()
    if (!tool) break
    const width = widthOf(tool)
    Object.assign(place, tool, { position: { ...place.position, ...(width && { width }) } })
    if (!width) continue
    // At the lower edge, the scale bar is right above the first line, so the next one begins higher.
    const height = place.position?.bottom === undefined ? step : 2 * step
    clearLine(
      place.position!,
      free.slice(n + 1).map((next) => next.position!),
      height,
    )
    if (!place.small) continue
    place.small = roomOnPhone(place.small, free[0]?.small ?? place.small)
    clearLine(
      place.small,
      free.slice(n + 1).flatMap((next) => next.small ?? []),
      step + 5,
    )
  }
  return [...left, ...waiting]
}

/** Adds a tool at the position that `findPlace` returns. On a phone, that may be another one. */
function add(places: Place[], tool: Partial<WidgetElement>, findPlace: (others: Place[]) => Position): void {
  const onPhone = places.map((place) => ({ ...place, position: place.small ?? place.position }))
  places.push({ ...tool, position: findPlace(places), small: findPlace(onPhone) })
}

/** The attribute table is at the page's edge, unless it opens from an icon. */
function isAtEdge({ uri, closeable }: Place): boolean {
  return uri === 'widgets/AttributeTable/Widget' && !closeable
}

/** The overview map is always in a corner, even if none is free. */
function freeCorner(widgets: Place[]): Position {
  const corners = [
    ['right', 'top'],
    ['left', 'top'],
    ['right', 'bottom'],
    ['left', 'bottom'],
  ] as const
  const places = widgets.flatMap(({ position }) =>
    position?.relativeTo === 'browser' ? [] : (position ?? []),
  )
  // The icons in a bar are often in the center.
  const isBar = ({ left, right }: Position) => left !== undefined && right !== undefined
  // On a phone, a tool with a calculated width reaches from one side to the other.
  const isNear = (place: Position, [side, edge]: (typeof corners)[number]) =>
    Number(place[edge]) < step && (Number(place[side]) < step || typeof place.width === 'string')
  const freeAmong = (others: Position[]) =>
    corners.find((corner) => !others.some((place) => isNear(place, corner)))
  const [side, edge] = freeAmong(places) ?? freeAmong(places.filter((place) => !isBar(place))) ?? corners[0]
  return { [side]: 0, [edge]: 0, relativeTo: 'map' }
}

/** The distance from one icon to the next, in pixels. */
const step = 45

/** Puts a wide tool beside the icons if there are only a few, or else in the next line, aligned with the first one. */
function roomOnPhone(position: Position, first: Position): Position {
  const { side, edge } = anchorsOf(position)
  if (Number(position[side]) < 100) return { ...position, width: 'calc(100vw - 120px)' }
  const width = `calc(100vw - ${Number(first[side]) + 65}px)`
  return { [side]: first[side], [edge]: Number(position[edge]) + step, width }
}

/** Moves places that a wide tool would cover to the next line, and the lines beyond it farther in. */
function clearLine(wide: Position, places: Position[], height: number): void {
  const { side, edge } = anchorsOf(wide)
  const beside = places.filter((place) => place[edge] === wide[edge])
  if (!beside.length) return
  for (const place of places)
    if (Number(place[edge]) >= Number(wide[edge])) place[edge] = Number(place[edge]) + height
  for (const [n, place] of beside.entries()) place[side] = Number(wide[side]) + n * step
}

function anchorsOf(position: Position) {
  const side = position.left === undefined ? 'right' : 'left'
  const edge = position.top === undefined ? 'bottom' : 'top'
  return { side, edge } as const
}

function nextInLine(widgets: Place[]): Position {
  const isButton = ({ uri = '', position = {} }: Place) =>
    position.relativeTo !== 'browser' &&
    !position.width &&
    position.top !== undefined &&
    uri !== overview &&
    !uri.startsWith('themes/')
  const { position: first = { left: 10 } } = widgets.find(isButton) ?? {}
  const { side } = anchorsOf(first)
  const inLine = widgets.filter(
    ({ position }) =>
      position?.top !== undefined && Math.abs(Number(position[side]) - Number(first[side])) < 20,
  )
  const ends = inLine.map(({ uri, position }) => Number(position!.top) + (uri === zoom ? 80 : step))
  return { [side]: first[side], top: Math.max(10, ...ends), relativeTo: 'map' }
}

/** A search box always has the width that it needs, wherever it was before. */
function widthOf({ uri, position }: Place): number | string | undefined {
  return uri === 'widgets/Search/Widget' ? 320 : position?.width
}
