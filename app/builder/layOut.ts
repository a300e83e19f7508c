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

/** What a theme's folder says of a layout. */
export type Layout = Pick<AppConfig, 'widgetOnScreen'> &
  Partial<AppConfig> & { mobileLayout?: { widgetOnScreen?: { widgets: { position?: Position }[] } } }

/** A place on the map with what stands there, and where it is on a phone. */
type Place = Partial<WidgetElement> & { small?: Position }

/** It is as high as two icons. */
const zoom = 'widgets/ZoomSlider/Widget'
const overview = 'widgets/OverviewMap/Widget'

/**
 * The application in another layout, whose widgets have their manifests. All that its author made is there afterwards,
 * and nothing else: a layout says where tools stand, and which header, footer and menu are around them.
 */
export default function layOut<Config extends AppConfig>(config: Config, layoutConfig: Layout): Config {
  const layout = reCreateObject(layoutConfig)
  // Those that a layout's widgets got for themselves may be tools' of this application.
  shared.visitElement(layout as AppConfig, (element) => delete (element as Partial<ConfigElement>).id)
  const { menu, map, groups, ofThemes } = read(config)
  const isMenuShown = hasMenu(layout)
  const ofMap = new Set(map.map(({ id }) => id))
  for (const tool of map) tool.index = isMenuShown ? undefined : notInMenu
  const icons = isMenuShown ? [] : menu.flatMap(shownIn)
  const menuSettings = ofThemes.find(isMenu)?.config

  /** What a theme has of its own is there in any case, with what the author made of it. */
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
  // Some menus hold navigation and search themselves.
  const held = (layout.widgetPool?.widgets ?? []).flatMap((place) => {
    const tool = settle(place, map)
    delete tool?.position
    return tool ? { ...tool, isPreconfiguredInTheme: true } : []
  })
  for (const tool of fill(places, [...map, ...icons.map(withIcon)]))
    if (ofMap.has(tool.id)) add(places, tool, nextInLine)

  const shown = new Set([...places, ...panels.flatMap(({ widgets }) => widgets)].map(({ id }) => id))
  const keep = (tool: WidgetElement) => (shown.has(tool.id) ? { ...tool, id: inPool(tool.id) } : tool)
  // On the map its index tells of a tool that it is the menu's, unless it is there in another form or out of a group.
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

/** What a menu opens without a panel gets an icon, too, in the place of standing on the map for good. */
function withIcon(tool: WidgetElement): WidgetElement {
  return tool.inPanel === false ? { ...tool, closeable: true } : tool
}

/** Each tool stands in one place only. */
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

/** Puts one more tool on the map: into the first free place, or in line with the buttons at the edge. */
export function putOnMap(config: Layout, tool: Partial<WidgetElement>): void {
  // Older files may still have some.
  dropUnfit(config)
  const places = placesOf(config)
  // Where the theme has no menu, the map's tools are those of the next one.
  const index = hasMenu(config) ? {} : { index: lastPlace(config) }
  for (const left of fill(places, [{ ...index, ...tool }])) add(places, left, nextInLine)
  setPlaces(config, places)
}

/** Has the map show a tool that waits for a theme with a menu. */
export function showOnMap(config: AppConfig, id: string): boolean {
  const tool = waitingIn(config).find((other) => other.id === id)
  if (!tool) return false
  delete tool.visible
  for (const group of config.widgetPool.groups ?? []) {
    if (!isHidden(group) || !group.widgets.includes(tool)) continue
    delete group.visible
    for (const other of group.widgets) if (other !== tool) other.visible = false
  }
  // Its panel opens beside its icon there.
  putOnMap(config, { ...withIcon(tool), panel: undefined })
  tool.id = inPool(id)
  return true
}

/** Puts tools into the free places, and gives those that found none. */
function fill<Tool extends Partial<WidgetElement>>(places: Place[], tools: Tool[]): Tool[] {
  const free = places.filter(({ uri }) => !uri)
  const all = tools.map((tool) => (isLarge(tool) ? { ...tool, closeable: true } : tool))
  const others = all.filter((tool) => !isAtEdge(tool) && tool.uri !== overview)
  for (const tool of all.filter(isAtEdge))
    add(places, tool, () => ({ left: 0, right: 0, relativeTo: 'browser' }))
  for (const { closeable: _closeable, ...tool } of all.filter(({ uri }) => uri === overview))
    add(places, tool, freeCorner)
  // What is wider than an icon, such as a search box, comes after the others, so that it covers none.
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
    // The scale stands right above a line at the lower edge.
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

/** Adds a tool at the place that is found for it beside the others; on a phone they may stand elsewhere. */
function add(places: Place[], tool: Partial<WidgetElement>, findPlace: (others: Place[]) => Position): void {
  const onPhone = places.map((place) => ({ ...place, position: place.small ?? place.position }))
  places.push({ ...tool, position: findPlace(places), small: findPlace(onPhone) })
}

/** The table of attributes has its place at the edge. */
function isAtEdge({ uri, closeable }: Place): boolean {
  return uri === 'widgets/AttributeTable/Widget' && !closeable
}

/** The overview folds into a corner, whatever else stands there. */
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
  // A bar often has its icons in the middle.
  const isBar = ({ left, right }: Position) => left !== undefined && right !== undefined
  // What is as wide as a phone allows reaches from one side to the other.
  const isNear = (place: Position, [side, edge]: (typeof corners)[number]) =>
    Number(place[edge]) < step && (Number(place[side]) < step || typeof place.width === 'string')
  const freeAmong = (others: Position[]) =>
    corners.find((corner) => !others.some((place) => isNear(place, corner)))
  const [side, edge] = freeAmong(places) ?? freeAmong(places.filter((place) => !isBar(place))) ?? corners[0]
  return { [side]: 0, [edge]: 0, relativeTo: 'map' }
}

/** Pixels from one icon to the next. */
const step = 45

/** Beside few icons, else in a line of its own that begins like theirs. */
function roomOnPhone(position: Position, first: Position): Position {
  const { side, edge } = anchorsOf(position)
  if (Number(position[side]) < 100) return { ...position, width: 'calc(100vw - 120px)' }
  const width = `calc(100vw - ${Number(first[side]) + 65}px)`
  return { [side]: first[side], [edge]: Number(position[edge]) + step, width }
}

/** Places that would lie under a wide widget go to the next line, and the lines beyond move on. */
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

/** A search box is as wide as it needs to be, wherever it was before. */
function widthOf({ uri, position }: Place): number | string | undefined {
  return uri === 'widgets/Search/Widget' ? 320 : position?.width
}
