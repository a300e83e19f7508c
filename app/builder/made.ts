import type { AppConfig, ConfigElement, GroupElement, Section, WidgetElement } from 'kesto/AppConfig'
import { reCreateObject } from 'kesto/utils/values'

type Sections = Pick<AppConfig, 'widgetOnScreen'> & Partial<Pick<AppConfig, 'widgetPool'>>

/** What an author has made, regardless of what the theme shows, and where. */
interface Made {
  /** In the menu's order. */
  menu: ConfigElement[]
  map: WidgetElement[]
  /** Panels that the author has put on the map. */
  groups: GroupElement[]
  /** Headers, footers, menus, and the like, including those kept until their theme is used again. */
  ofThemes: WidgetElement[]
}

/**
 * A theme without a menu shows the menu's tools on the map. The pool still has all of them, in their order and groups.
 * In the pool, this suffix is added to the IDs of tools that are also on the map.
 */
const suffix = '_inPool'
export const inPool = (id: string) => id + suffix
export const onMap = (id: string) => (id.endsWith(suffix) ? id.slice(0, -suffix.length) : id)

/** In a theme without a menu, tools on the map that don't belong to the menu have this index. */
export const notInMenu = -1

/** Reads what the author has made from a configuration, whatever its theme. */
export default function read(config: AppConfig): Made {
  const { widgetOnScreen, widgetPool } = renew(reCreateObject(config))
  const { widgets = [], groups = [] } = widgetOnScreen
  const panels = groups.filter(isOfThemes).flatMap((group) => group.widgets)
  const shown = [...widgets, ...panels].filter(({ uri }) => uri)
  const pool = menuOf({ widgetPool }).filter((entry) => !isOfTheme(entry))
  const pooled = new Set(toolsIn(widgetPool).map(({ id }) => onMap(id)))
  const tools = shown.filter((tool) => !isOfTheme(tool) && !pooled.has(tool.id))
  // Files written by hand can have a menu tool only on the map. Its index shows that it belongs to the menu.
  const isOfMenu = (tool: WidgetElement) =>
    !hasMenu(config) && (panels.includes(tool) || (isIcon(tool) && (tool.index ?? notInMenu) !== notInMenu))
  const isHeld = (entry: ConfigElement) => entry.isPreconfiguredInTheme && !isGroup(entry) && !isIcon(entry)
  const held = pool.filter(isHeld) as WidgetElement[]
  return {
    menu: inOrder([...pool.filter((entry) => !isHeld(entry)), ...tools.filter(isOfMenu)]).map(asMade),
    map: [...tools.filter((tool) => !isOfMenu(tool)), ...held].map(asMade),
    groups: groups.filter((group) => !isOfThemes(group)),
    ofThemes: [...shown, ...toolsIn(widgetPool)].filter(isOfTheme),
  }
}

/** Removes what a theme has added to an element. */
function asMade<Element extends ConfigElement>(element: Element): Element {
  const { panel: _panel, isPreconfiguredInTheme: _flag, ...own } = element
  const { id, widgets } = element
  return { ...own, id: onMap(id), ...(widgets && { widgets: widgets.map(asMade) }) } as Element
}

/** Copies changes of tools on the map to the pool, except for where they are. */
export function renew<Config extends Sections>(config: Config): Config {
  const shown = new Map(toolsIn(config.widgetOnScreen).map((tool) => [inPool(tool.id), tool]))
  for (const tool of toolsIn(config.widgetPool) as (WidgetElement & Record<string, unknown>)[]) {
    const now = shown.get(tool.id) as typeof tool | undefined
    if (!now) continue
    for (const key of new Set([...Object.keys(tool), ...Object.keys(now)])) {
      if (['id', 'index', 'position', 'closeable'].includes(key)) continue
      if (key in now) Object.assign(tool, { [key]: now[key] })
      else delete tool[key]
    }
  }
  return config
}

/**
 * Older files, and those written by hand, don't say which tools on the map belong to the menu. Those with the same
 * settings as a tool in the pool do. If there are any, or the pool is empty, so do all others with an icon, except for
 * those before the first one with an index. The result is stored, so that this happens only once.
 */
export function link(config: AppConfig): void {
  const tools = toolsIn(config.widgetOnScreen)
  const pool = toolsIn(config.widgetPool)
  const shown = new Map(tools.map((tool) => [inPool(tool.id), taskOf(tool)]))
  const isNoted = tools.some(({ index }) => index === notInMenu)
  // Someone may have removed the IDs since the result was stored.
  if (hasMenu(config) || (isNoted && pool.some(({ id }) => shown.has(id)))) return
  // Some tools were saved without the IDs that the pool refers to, and other tools have these IDs now.
  for (const tool of pool)
    if (tool.id !== onMap(tool.id) && shown.get(tool.id) !== taskOf(tool))
      delete (tool as Partial<WidgetElement>).id
  const known = new Set(pool.map(({ id }) => id))
  let isOlder = !pool.length
  for (const tool of tools) {
    // If the result is stored, a tool with another index is there twice on purpose.
    const isSame = (other: WidgetElement) =>
      !shown.has(other.id) &&
      taskOf(other) === taskOf(tool) &&
      (!isNoted || (tool.index ?? other.index) === other.index)
    const same = known.has(inPool(tool.id)) ? undefined : pool.find(isSame)
    if (!same) continue
    same.id = inPool(tool.id)
    known.add(same.id)
    isOlder = true
  }
  if (isNoted) return
  const icons = tools.filter((tool) => tool.uri && isIcon(tool))
  const first = icons.findIndex(({ index }) => index !== undefined)
  for (const tool of isOlder ? icons.slice(Math.max(0, first)) : [])
    if (!known.has(inPool(tool.id))) tool.index ??= lastPlace(config)
  const left = (config.widgetOnScreen.widgets ?? []).filter(({ uri, index }) => uri && index === undefined)
  const others = left.filter(({ id }) => !known.has(inPool(id)))
  // Mark at least one tool, so that the next call sees that the file is already converted.
  for (const tool of others.length ? others : left) tool.index = notInMenu
}

function taskOf(tool: WidgetElement): string {
  return JSON.stringify([tool.uri, tool.label, tool.config, isHidden(tool)])
}

/** The menu's tools that aren't shown on the map, in a theme without a menu. */
export function waitingIn({ widgetOnScreen, widgetPool }: Sections): WidgetElement[] {
  if (hasMenu({ widgetOnScreen })) return []
  const shown = new Set(toolsIn(widgetOnScreen).map(({ id }) => id))
  return menuOf({ widgetPool })
    .flatMap((entry) => (isGroup(entry) ? entry.widgets : entry))
    .filter(({ id }) => !shown.has(onMap(id)))
}

/** Removes a tool from the application. Its place on the map stays free for another one, if that fits there. */
export function remove(config: AppConfig, id: string): void {
  const { widgetOnScreen, widgetPool } = config
  const isLeft = (tool: WidgetElement) => onMap(tool.id) !== onMap(id)
  for (const { groups = [] } of [widgetOnScreen, widgetPool])
    for (const group of groups) group.widgets = group.widgets.filter(isLeft)
  widgetOnScreen.widgets = widgetOnScreen.widgets?.map((tool) =>
    isLeft(tool) ? tool : ({ position: tool.position } as WidgetElement),
  )
  widgetPool.widgets = widgetPool.widgets?.filter(isLeft)
  dropUnfit(config)
}

/**
 * Removes free places along an edge or without a position, such as that of the attribute table. Otherwise, the next
 * tool would be in the corner.
 */
export function dropUnfit(config: Pick<AppConfig, 'widgetOnScreen' | 'mobileLayout'>): void {
  const { widgetOnScreen, mobileLayout } = config
  const { widgets = [] } = widgetOnScreen
  const onPhone = (mobileLayout?.['widgetOnScreen'] as Section | undefined)?.widgets
  // Along an edge, `left` and `right` are both 0. A place that moved for a search box may also have both, but they
  // aren't both 0.
  const isUnfit = ({ uri, position }: WidgetElement) =>
    !uri && !position?.left && position?.left === position?.right
  for (const place of widgets.filter(isUnfit)) {
    const index = widgets.indexOf(place)
    // Places on a phone are found by their index.
    for (const places of [widgets, onPhone]) if (Array.isArray(places)) places.splice(index, 1)
  }
}

/** Swaps a menu entry with the one before it. */
export function moveUp(config: AppConfig, id: string): void {
  const menu = menuOf(config)
  const place = menu.findIndex((entry) => entry.id === id)
  if (place > 0) menu.splice(place - 1, 0, ...menu.splice(place, 1))
  for (const [index, entry] of menu.entries()) entry.index = index
}

/** The menu's entries in the order that users see. */
export function menuOf({ widgetPool }: Partial<AppConfig>): ConfigElement[] {
  const { widgets = [], groups = [] } = widgetPool ?? {}
  return inOrder([...widgets, ...groups])
}

/** The index for an entry that is added at the end. */
export function lastPlace({ widgetOnScreen, widgetPool }: Sections): number {
  const all = [...toolsIn(widgetOnScreen), ...menuOf({ widgetPool })]
  return 1 + Math.max(-1, ...all.map(({ index = -1 }) => index))
}

/** Sorts entries by index, and renumbers them if an index is missing or used twice. */
export function inOrder(entries: ConfigElement[]): ConfigElement[] {
  const placeOf = ({ index = Number.MAX_SAFE_INTEGER }: ConfigElement) => index
  const sorted = entries.sort((a, b) => placeOf(a) - placeOf(b))
  const places = new Set(sorted.map(({ index }) => index))
  if (places.size < sorted.length || places.has(undefined))
    for (const [index, entry] of sorted.entries()) entry.index = index
  return sorted
}

/** Whether a widget is the theme's menu. If its manifest can't be read, its name decides. */
export function isMenu({ uri = '', manifest, isController }: Partial<WidgetElement>): boolean {
  return manifest ? !!isController : /^themes\/.*Controller\/Widget$/.test(uri)
}

export function hasMenu({ widgetOnScreen }: Pick<AppConfig, 'widgetOnScreen'>): boolean {
  return !!widgetOnScreen.widgets?.some(isMenu)
}

export function isGroup(element: ConfigElement): element is GroupElement {
  return !!element.widgets
}

export function isHidden({ visible }: ConfigElement): boolean {
  return visible === false
}

export function isOfTheme({ uri = '' }: { uri?: string | undefined }): boolean {
  return uri.startsWith('themes/')
}

/** Whether a panel comes with a theme, or keeps widgets for one. */
export function isOfThemes({ panel, widgets }: GroupElement): boolean {
  return !!panel?.uri?.startsWith('themes/') || widgets.some(isOfTheme)
}

/** These tools open from an icon. If they were always open, they would cover the places beside theirs. */
const large = 'Summary InfoSummary IncidentAnalysis SituationAwareness Swipe TimeSlider'
  .split(' ')
  .map((name) => `widgets/${name}/Widget`)

export function isLarge({ uri = '' }: Partial<WidgetElement>): boolean {
  return large.includes(uri)
}

/** Whether a tool opens from an icon. The others are always open on the map. */
function isIcon(tool: WidgetElement): boolean {
  return tool.inPanel !== false || !!tool.closeable || isLarge(tool)
}

function toolsIn({ widgets = [], groups = [] }: Section = {}): WidgetElement[] {
  return [...widgets, ...groups.flatMap((group) => group.widgets)]
}
