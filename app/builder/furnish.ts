import type {
  AppConfig,
  ConfigElement,
  GroupElement,
  LiveAppConfig,
  Position,
  Section,
  WidgetElement,
} from 'kesto/AppConfig'

/** What a theme's folder says of a layout. */
export type Layout = Pick<AppConfig, 'widgetOnScreen'> &
  Partial<AppConfig> & { mobileLayout?: { widgetOnScreen?: { widgets: { position: Position }[] } } }

/** It is as high as two icons. */
const zoom = 'widgets/ZoomSlider/Widget'
const overview = 'widgets/OverviewMap/Widget'

/** How the menu opens groups, also after a theme that has no menu. */
let menuSettings: WidgetElement['config']

/**
 * A theme's layout with the application's own widgets in it. What the layout has a place for goes there, with
 * the settings that it was given. Tools go into the theme's menu; where it has none, into the free places.
 */
export default function furnish(layoutConfig: Layout, live: LiveAppConfig): Layout {
  const layout = structuredClone(layoutConfig)
  const { widgetOnScreen, widgetPool } = live.getCleanConfig()
  const places = (layout.widgetOnScreen.widgets ??= [])
  const { widgets: wholePool = [], groups = [] } = widgetPool
  const authorsPool = wholePool.filter((widget) => !widget.isPreconfiguredInTheme)
  // Some menus hold navigation and search themselves.
  const inMenu = (layout.widgetPool?.widgets ?? []).filter(
    ({ uri }) => !authorsPool.some((widget) => widget.uri === uri),
  )
  const fixed = [...places, ...inGroups(layout.widgetOnScreen), ...inMenu]

  const inPanel = ({ id }: WidgetElement) =>
    (live.getConfigElementById(id) as WidgetElement).inPanel !== false
  const isTool = (widget: WidgetElement) => widget.closeable || inPanel(widget)
  const wasInMenu = (widget: WidgetElement) => widget.isPreconfiguredInTheme && !isTool(widget)
  const pool = wholePool.filter((widget) => !wasInMenu(widget))
  const placed = [
    // What a layout itself didn't show was hidden by nobody.
    ...(widgetOnScreen.widgets ?? []).filter((widget) => !widget.isPreconfiguredInTheme || !isHidden(widget)),
    ...inGroups(widgetOnScreen),
    // A search that nobody set up or hid came with that menu, and goes with it.
    ...wholePool.filter((widget) => wasInMenu(widget) && (widget.config || isHidden(widget))),
  ].filter(({ uri }) => uri)
  // The application takes over the pool that the author made, not what came with a theme.
  const taken = [...authorsPool, ...groups.flatMap(({ widgets }) => widgets)]
  const menu = places.find(isMenu)
  const oldMenu = placed.find(isMenu)
  if (oldMenu) menuSettings = oldMenu.config
  if (menu) menu.config = menuSettings
  for (const place of fixed) {
    const own = placed.find(({ uri }) => uri === place.uri)
    // A layout may have a place for what it doesn't show by itself.
    if (own) Object.assign(place, { visible: true }, own, { position: place.position })
    else if (isHidden(place)) place.isPreconfiguredInTheme = true
  }

  // Headers and footers stay with their theme.
  const others = placed.filter(
    ({ uri }) => !uri!.startsWith('themes/') && !fixed.some((place) => place.uri === uri),
  )
  if (!menu) {
    const inOrder = [...pool, ...groups].sort(byPlace)
    const all = inOrder.flatMap((entry) => (isGroup(entry) ? toolsOf(entry) : [entry]))
    for (const widget of inGroups(layout.widgetOnScreen)) {
      const { id: _id, ...own } = all.find(({ uri }) => uri === widget.uri) ?? {}
      Object.assign(widget, own)
    }
    const tools = all.filter((tool) => !isIn(fixed, tool))
    // What opens without a panel gets an icon, too, in the place of standing there for good.
    const icons = tools
      .filter((tool) => !isHidden(tool))
      .map((tool) => (inPanel(tool) ? tool : { ...tool, closeable: true }))
    // What finds no place or is hidden waits in the pool for the next theme.
    const waiting = [...fill(layout, [...others, ...icons]), ...tools.filter(isHidden)]
    const left = waiting.filter((tool) => !isIn(taken, tool))
    layout.widgetPool = { ...layout.widgetPool, widgets: [...inMenu, ...left] }
    return layout
  }
  const tools = [...others.filter(isTool), ...pool].filter((tool) => !isIn(taken, tool))
  layout.widgetPool = { ...layout.widgetPool, widgets: [...inMenu, ...tools] }
  fill(
    layout,
    others.filter((widget) => !isTool(widget)),
  )
  return layout
}

/** Puts widgets into the free places, and gives those that found none. */
function fill(layout: Layout, widgets: WidgetElement[]): WidgetElement[] {
  const { widgetOnScreen, mobileLayout } = layout
  const places = [...widgetOnScreen.widgets!.entries()].filter(([, { uri }]) => !uri)
  const unique = widgets.filter((widget, i) => !isIn(widgets.slice(0, i), widget)).map(withIcon)
  const all = unique.filter((widget) => !isAtEdge(widget) && widget.uri !== overview)
  for (const { id: _id, ...widget } of unique.filter(isAtEdge)) add(layout, widget, () => ({}))
  for (const { id: _id, closeable: _closeable, ...widget } of unique.filter(({ uri }) => uri === overview))
    add(layout, widget, freeCorner)
  // What is wider than an icon, such as a search box, comes after the others, so that it covers none.
  const wide = all.filter(widthOf)
  const icons = all.filter((widget) => !widthOf(widget))
  const left = icons.splice(Math.max(0, places.length - wide.length))
  const waiting = [...icons, ...wide]
  const onPhone = places.map(([i]) => mobileLayout?.widgetOnScreen?.widgets[i])
  for (const [n, [, place]] of places.entries()) {
    const { id: _id, ...widget } = waiting.shift() ?? ({} as WidgetElement)
    const width = widthOf(widget)
    Object.assign(place, widget, { position: { ...place.position, width } })
    if (!width) continue
    // The scale stands right above a line at the lower edge.
    const height = place.position?.bottom === undefined ? step : 2 * step
    clearLine(
      place.position!,
      places.slice(n + 1).map(([, next]) => next.position!),
      height,
    )
    const small = onPhone[n]
    if (!small?.position) continue
    small.position = roomOnPhone(small.position, onPhone[0]?.position ?? small.position)
    clearLine(
      small.position,
      onPhone.slice(n + 1).flatMap((next) => next?.position ?? []),
      step + 5,
    )
  }
  return [...left, ...waiting]
}

/** The table of attributes has its place at the edge. */
function isAtEdge({ uri, closeable }: WidgetElement): boolean {
  return uri === 'widgets/AttributeTable/Widget' && !closeable
}

/** The overview folds into a corner, whatever else stands there. */
function freeCorner(widgets: WidgetElement[]): Position {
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

/** Adds a widget at the place that is found for it beside the others; on a phone they may stand elsewhere. */
function add(
  { widgetOnScreen, mobileLayout }: Layout,
  widget: Omit<WidgetElement, 'id'>,
  findPlace: (widgets: WidgetElement[]) => Position,
): void {
  const widgets = (widgetOnScreen.widgets ??= [])
  const small = mobileLayout?.widgetOnScreen?.widgets
  if (Array.isArray(small)) {
    const onPhone = widgets.map((other, i) => ({ ...other, position: small[i]?.position ?? other.position }))
    small.push(...onPhone.slice(small.length).map(({ position = {} }) => ({ position })))
    small.push({ position: findPlace(onPhone) })
  }
  widgets.push({ ...widget, position: findPlace(widgets) } as WidgetElement)
}

/** Standing there for good, they would cover the places beside theirs. */
const large = 'Summary InfoSummary IncidentAnalysis SituationAwareness Swipe TimeSlider'.split(' ')

function withIcon(widget: WidgetElement): WidgetElement {
  return large.some((name) => widget.uri === `widgets/${name}/Widget`)
    ? { ...widget, closeable: true }
    : widget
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

/** Puts one more tool on the map: into the first free place, or in line with the buttons at the edge. */
export function putOnMap(config: AppConfig, tool: WidgetElement): void {
  config.widgetOnScreen.widgets ??= []
  const layout: Layout = config
  for (const left of fill(layout, [tool])) add(layout, left, nextInLine)
}

function nextInLine(widgets: WidgetElement[]): Position {
  const isButton = ({ uri = '', position = {} }: WidgetElement) =>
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

/** Where a menu held it, a search box has no width of its own. */
function widthOf({ uri, position }: Pick<WidgetElement, 'uri' | 'position'>): number | string | undefined {
  return position?.width ?? (uri === 'widgets/Search/Widget' ? 320 : undefined)
}

function isHidden({ visible }: ConfigElement): boolean {
  return visible === false
}

/** A hidden group hides its tools. */
function toolsOf(group: GroupElement): WidgetElement[] {
  return isHidden(group) ? group.widgets.map((tool) => ({ ...tool, visible: false })) : group.widgets
}

function inGroups({ groups = [] }: Section): WidgetElement[] {
  return groups.flatMap(({ widgets }) => widgets)
}

/** The order of a menu. */
export function byPlace(a: ConfigElement, b: ConfigElement): number {
  return (a.index ?? 0) - (b.index ?? 0)
}

/** The same widget may be there twice, for two tasks. */
function isIn(widgets: WidgetElement[], tool: WidgetElement): boolean {
  return widgets.some((widget) => taskOf(widget) === taskOf(tool))
}

function taskOf({ uri, label, config }: WidgetElement): string {
  return JSON.stringify([uri, label, config])
}

/** A theme's header shows the pool. */
function isMenu({ uri = '' }: WidgetElement): boolean {
  return /^themes\/.*Controller\/Widget$/.test(uri)
}

export function hasMenu({ widgetOnScreen }: AppConfig): boolean {
  return !!widgetOnScreen.widgets?.some(isMenu)
}

/**
 * A theme without a menu shows the pool's tools in places of their own. The pool keeps them for the next menu,
 * with the same settings.
 */
export function twinsOf(element: ConfigElement, live: LiveAppConfig): WidgetElement[] {
  if (hasMenu(live) || isGroup(element)) return []
  const widgets: WidgetElement[] = []
  live.visitElement((other) => {
    if (other.uri) widgets.push(other)
  })
  return widgets.filter(
    (other) => other.isOnScreen !== element.isOnScreen && taskOf(other) === taskOf(element),
  )
}

export function isGroup(element: ConfigElement): element is GroupElement {
  return !!element.widgets
}
