import type { AppConfig, ConfigElement, GroupElement, Section, WidgetElement } from 'kesto/AppConfig'
import { reCreateObject } from 'kesto/utils/values'

type Sections = Pick<AppConfig, 'widgetOnScreen'> & Partial<Pick<AppConfig, 'widgetPool'>>

/** What an author made, whatever the theme shows of it, and where. */
interface Made {
  /** In its order. */
  menu: ConfigElement[]
  map: WidgetElement[]
  /** Panels that somebody put on the map. */
  groups: GroupElement[]
  /** Headers, footers, menus and the like, also those that wait for their theme to come back. */
  ofThemes: WidgetElement[]
}

/**
 * A theme without a menu shows the menu's tools on the map. The pool keeps them all, in their order and groups; those
 * that the map has are called so there.
 */
const suffix = '_inPool'
export const inPool = (id: string) => id + suffix
export const onMap = (id: string) => (id.endsWith(suffix) ? id.slice(0, -suffix.length) : id)

/** The place in the menu of what only stands on the map, where a theme shows the menu's tools beside it. */
export const notInMenu = -1

/** Reads out of a configuration, whatever its theme, what its author made. */
export default function read(config: AppConfig): Made {
  const { widgetOnScreen, widgetPool } = renew(reCreateObject(config))
  const { widgets = [], groups = [] } = widgetOnScreen
  const panels = groups.filter(isOfThemes).flatMap((group) => group.widgets)
  const shown = [...widgets, ...panels].filter(({ uri }) => uri)
  const pool = menuOf({ widgetPool }).filter((entry) => !isOfTheme(entry))
  const pooled = new Set(toolsIn(widgetPool).map(({ id }) => onMap(id)))
  const tools = shown.filter((tool) => !isOfTheme(tool) && !pooled.has(tool.id))
  // Who writes a file needn't name a tool twice: its place in the order tells that it is the menu's.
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

/** An element without what a theme has given it. */
function asMade<Element extends ConfigElement>(element: Element): Element {
  const { panel: _panel, isPreconfiguredInTheme: _flag, ...own } = element
  const { id, widgets } = element
  return { ...own, id: onMap(id), ...(widgets && { widgets: widgets.map(asMade) }) } as Element
}

/** What was changed on the map is changed in the pool, too, apart from where it stands. */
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
 * Older files, and those written by hand, don't say which tools on the map are the menu's: the same as in the pool, with
 * the same settings. Where there are such, or no pool at all, so is whatever else has an icon, apart from those before
 * the first that has a place in the menu. What is found is noted, and isn't looked for again.
 */
export function link(config: AppConfig): void {
  const tools = toolsIn(config.widgetOnScreen)
  const pool = toolsIn(config.widgetPool)
  const shown = new Map(tools.map((tool) => [inPool(tool.id), taskOf(tool)]))
  const isNoted = tools.some(({ index }) => index === notInMenu)
  // Somebody may have taken out the ids since.
  if (hasMenu(config) || (isNoted && pool.some(({ id }) => shown.has(id)))) return
  // Some were saved without the ids that the pool refers to, and others have got those.
  for (const tool of pool)
    if (tool.id !== onMap(tool.id) && shown.get(tool.id) !== taskOf(tool))
      delete (tool as Partial<WidgetElement>).id
  const known = new Set(pool.map(({ id }) => id))
  let isOlder = !pool.length
  for (const tool of tools) {
    // What is noted to stand elsewhere is there twice on purpose.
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
  // Without any note it would be looked for again.
  for (const tool of others.length ? others : left) tool.index = notInMenu
}

function taskOf(tool: WidgetElement): string {
  return JSON.stringify([tool.uri, tool.label, tool.config, isHidden(tool)])
}

/** The tools of a menu that the map has no place for. */
export function waitingIn({ widgetOnScreen, widgetPool }: Sections): WidgetElement[] {
  if (hasMenu({ widgetOnScreen })) return []
  const shown = new Set(toolsIn(widgetOnScreen).map(({ id }) => id))
  return menuOf({ widgetPool })
    .flatMap((entry) => (isGroup(entry) ? entry.widgets : entry))
    .filter(({ id }) => !shown.has(onMap(id)))
}

/** Takes a tool out of the application; what it leaves on the map is a free place, if another one fits there. */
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

/** A place along an edge, or none, as the attribute table leaves it, would put the next tool into the corner. */
export function dropUnfit(config: Pick<AppConfig, 'widgetOnScreen' | 'mobileLayout'>): void {
  const { widgetOnScreen, mobileLayout } = config
  const { widgets = [] } = widgetOnScreen
  const onPhone = (mobileLayout?.['widgetOnScreen'] as Section | undefined)?.widgets
  // What makes room for a search box may have two sides, too, but stands off them.
  const isUnfit = ({ uri, position }: WidgetElement) =>
    !uri && !position?.left && position?.left === position?.right
  for (const place of widgets.filter(isUnfit)) {
    const index = widgets.indexOf(place)
    // The places on a phone are known by their numbers.
    for (const places of [widgets, onPhone]) if (Array.isArray(places)) places.splice(index, 1)
  }
}

/** Has an entry of the menu change places with the one before it. */
export function moveUp(config: AppConfig, id: string): void {
  const menu = menuOf(config)
  const place = menu.findIndex((entry) => entry.id === id)
  if (place > 0) menu.splice(place - 1, 0, ...menu.splice(place, 1))
  for (const [index, entry] of menu.entries()) entry.index = index
}

/** The menu's entries as people see them. */
export function menuOf({ widgetPool }: Partial<AppConfig>): ConfigElement[] {
  const { widgets = [], groups = [] } = widgetPool ?? {}
  return inOrder([...widgets, ...groups])
}

/** The place after the last one, for what is added. */
export function lastPlace({ widgetOnScreen, widgetPool }: Sections): number {
  const all = [...toolsIn(widgetOnScreen), ...menuOf({ widgetPool })]
  return 1 + Math.max(-1, ...all.map(({ index = -1 }) => index))
}

/** By their places, which are counted anew where one has none or two have the same. */
export function inOrder(entries: ConfigElement[]): ConfigElement[] {
  const placeOf = ({ index = Number.MAX_SAFE_INTEGER }: ConfigElement) => index
  const sorted = entries.sort((a, b) => placeOf(a) - placeOf(b))
  const places = new Set(sorted.map(({ index }) => index))
  if (places.size < sorted.length || places.has(undefined))
    for (const [index, entry] of sorted.entries()) entry.index = index
  return sorted
}

/** A theme's own widget shows the menu. Where its manifest can't be read, its name has to tell. */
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

/** A panel that comes with a theme, or holds what waits for one. */
export function isOfThemes({ panel, widgets }: GroupElement): boolean {
  return !!panel?.uri?.startsWith('themes/') || widgets.some(isOfTheme)
}

/** Standing there for good, they would cover the places beside theirs. */
const large = 'Summary InfoSummary IncidentAnalysis SituationAwareness Swipe TimeSlider'
  .split(' ')
  .map((name) => `widgets/${name}/Widget`)

export function isLarge({ uri = '' }: Partial<WidgetElement>): boolean {
  return large.includes(uri)
}

/** Whether a tool opens from an icon; the others stand on the map for good. */
function isIcon(tool: WidgetElement): boolean {
  return tool.inPanel !== false || !!tool.closeable || isLarge(tool)
}

function toolsIn({ widgets = [], groups = [] }: Section = {}): WidgetElement[] {
  return [...widgets, ...groups.flatMap((group) => group.widgets)]
}
