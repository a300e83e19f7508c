import type { AppConfig, ConfigElement, GroupElement, Section, WidgetElement } from 'kesto/AppConfig'
import { reCreateObject } from 'kesto/utils/values'

type Sections = Pick<AppConfig, 'widgetOnScreen'> & Partial<Pick<AppConfig, 'widgetPool'>>

/** What an author has made, regardless of what the theme shows, and where. */
interface AuthoredContent {
  /** In the menu's order. */
  menu: ConfigElement[]
  map: WidgetElement[]
  /** Panels that the author has put on the map. */
  groups: GroupElement[]
  /** Headers, footers, menus, and the like, including those kept until their theme is used again. */
  themeWidgets: WidgetElement[]
}

/**
 * A theme without a menu shows the menu's tools on the map. The pool still has all of them, in their order and groups.
 * In the pool, this suffix is added to the IDs of tools that are also on the map.
 */
const suffix = '_inPool'
export const toPoolId = (id: string) => id + suffix
export const toMapId = (id: string) => (id.endsWith(suffix) ? id.slice(0, -suffix.length) : id)

/** In a theme without a menu, tools on the map that don't belong to the menu have this index. */
export const notInMenu = -1

/** Reads what the author has made from a configuration, whatever its theme. */
export default function readAuthoredContent(config: AppConfig): AuthoredContent {
  const { widgetOnScreen, widgetPool } = updatePool(reCreateObject(config))
  const { widgets = [], groups = [] } = widgetOnScreen
  const panels = groups.filter(isThemeGroup).flatMap((group) => group.widgets)
  const shownWidgets = [...widgets, ...panels].filter(({ uri }) => uri)
  const pool = getMenu({ widgetPool }).filter((entry) => !isThemeWidget(entry))
  const poolIds = new Set(getTools(widgetPool).map(({ id }) => toMapId(id)))
  const tools = shownWidgets.filter((tool) => !isThemeWidget(tool) && !poolIds.has(tool.id))
  // Files written by hand can have a menu tool only on the map. Its index shows that it belongs to the menu.
  const isMenuTool = (tool: WidgetElement) =>
    !hasMenu(config) &&
    (panels.includes(tool) || (opensFromIcon(tool) && (tool.index ?? notInMenu) !== notInMenu))
  const isEmbedded = (entry: ConfigElement) =>
    entry.isPreconfiguredInTheme && !isGroup(entry) && !opensFromIcon(entry)
  const embedded = pool.filter(isEmbedded) as WidgetElement[]
  return {
    menu: sortByIndex([...pool.filter((entry) => !isEmbedded(entry)), ...tools.filter(isMenuTool)]).map(
      withoutThemeData,
    ),
    map: [...tools.filter((tool) => !isMenuTool(tool)), ...embedded].map(withoutThemeData),
    groups: groups.filter((group) => !isThemeGroup(group)),
    themeWidgets: [...shownWidgets, ...getTools(widgetPool)].filter(isThemeWidget),
  }
}

/** Removes what a theme has added to an element. */
function withoutThemeData<Element extends ConfigElement>(element: Element): Element {
  const { panel: _panel, isPreconfiguredInTheme: _flag, ...authored } = element
  const { id, widgets } = element
  return {
    ...authored,
    id: toMapId(id),
    ...(widgets && { widgets: widgets.map(withoutThemeData) }),
  } as Element
}

/** Copies changes of tools on the map to the pool, except for where they are. */
export function updatePool<Config extends Sections>(config: Config): Config {
  const mapToolsById = new Map(getTools(config.widgetOnScreen).map((tool) => [toPoolId(tool.id), tool]))
  for (const tool of getTools(config.widgetPool) as (WidgetElement & Record<string, unknown>)[]) {
    const mapTool = mapToolsById.get(tool.id) as typeof tool | undefined
    if (!mapTool) continue
    for (const key of new Set([...Object.keys(tool), ...Object.keys(mapTool)])) {
      if (['id', 'index', 'position', 'closeable'].includes(key)) continue
      if (key in mapTool) Object.assign(tool, { [key]: mapTool[key] })
      else delete tool[key]
    }
  }
  return config
}

/**
 * Finds out which tools on the map belong to the menu, because older files and those written by hand don't say. A tool
 * belongs to the menu if the pool has a tool with the same settings. If there is such a tool, or the pool is empty, all
 * other tools with an icon belong to the menu, too, except for those before the first tool with an index. The result is
 * stored, so this happens only once.
 */
export function linkMapTools(config: AppConfig): void {
  const tools = getTools(config.widgetOnScreen)
  const pool = getTools(config.widgetPool)
  const settingsById = new Map(tools.map((tool) => [toPoolId(tool.id), getSettingsKey(tool)]))
  const isConverted = tools.some(({ index }) => index === notInMenu)
  // Someone may have removed the IDs since the result was stored.
  if (hasMenu(config) || (isConverted && pool.some(({ id }) => settingsById.has(id)))) return
  // Some tools were saved without the IDs that the pool refers to, and other tools have these IDs now.
  for (const tool of pool)
    if (tool.id !== toMapId(tool.id) && settingsById.get(tool.id) !== getSettingsKey(tool))
      delete (tool as Partial<WidgetElement>).id
  const linkedIds = new Set(pool.map(({ id }) => id))
  let othersBelongToMenu = !pool.length
  for (const tool of tools) {
    // If the result is stored, a tool with another index is there twice on purpose.
    const isMatch = (other: WidgetElement) =>
      !settingsById.has(other.id) &&
      getSettingsKey(other) === getSettingsKey(tool) &&
      (!isConverted || (tool.index ?? other.index) === other.index)
    const match = linkedIds.has(toPoolId(tool.id)) ? undefined : pool.find(isMatch)
    if (!match) continue
    match.id = toPoolId(tool.id)
    linkedIds.add(match.id)
    othersBelongToMenu = true
  }
  if (isConverted) return
  const iconTools = tools.filter((tool) => tool.uri && opensFromIcon(tool))
  const firstIndex = iconTools.findIndex(({ index }) => index !== undefined)
  for (const tool of othersBelongToMenu ? iconTools.slice(Math.max(0, firstIndex)) : [])
    if (!linkedIds.has(toPoolId(tool.id))) tool.index ??= getNextIndex(config)
  const unindexed = (config.widgetOnScreen.widgets ?? []).filter(
    ({ uri, index }) => uri && index === undefined,
  )
  const others = unindexed.filter(({ id }) => !linkedIds.has(toPoolId(id)))
  // Mark at least one tool, so that the next call sees that the file is already converted.
  for (const tool of others.length ? others : unindexed) tool.index = notInMenu
}

function getSettingsKey(tool: WidgetElement): string {
  return JSON.stringify([tool.uri, tool.label, tool.config, isHidden(tool)])
}

/** The menu's tools that aren't shown on the map, in a theme without a menu. */
export function findHiddenMenuTools({ widgetOnScreen, widgetPool }: Sections): WidgetElement[] {
  if (hasMenu({ widgetOnScreen })) return []
  const shownIds = new Set(getTools(widgetOnScreen).map(({ id }) => id))
  return getMenu({ widgetPool })
    .flatMap((entry) => (isGroup(entry) ? entry.widgets : entry))
    .filter(({ id }) => !shownIds.has(toMapId(id)))
}

/** Removes a tool from the application. Its slot on the map stays free for another one, if that fits there. */
export function removeTool(config: AppConfig, id: string): void {
  const { widgetOnScreen, widgetPool } = config
  const isOther = (tool: WidgetElement) => toMapId(tool.id) !== toMapId(id)
  for (const { groups = [] } of [widgetOnScreen, widgetPool])
    for (const group of groups) group.widgets = group.widgets.filter(isOther)
  widgetOnScreen.widgets = widgetOnScreen.widgets?.map((tool) =>
    isOther(tool) ? tool : ({ position: tool.position } as WidgetElement),
  )
  widgetPool.widgets = widgetPool.widgets?.filter(isOther)
  removeUnfitSlots(config)
}

/**
 * Removes free slots along an edge or without a position, such as that of the attribute table. Otherwise, the next
 * tool would be in the corner.
 */
export function removeUnfitSlots(config: Pick<AppConfig, 'widgetOnScreen' | 'mobileLayout'>): void {
  const { widgetOnScreen, mobileLayout } = config
  const { widgets = [] } = widgetOnScreen
  const phoneSlots = (mobileLayout?.['widgetOnScreen'] as Section | undefined)?.widgets
  // Along an edge, `left` and `right` are both 0. A slot that moved for a search box may also have both, but they
  // aren't both 0.
  const isUnfit = ({ uri, position }: WidgetElement) =>
    !uri && !position?.left && position?.left === position?.right
  for (const slot of widgets.filter(isUnfit)) {
    const index = widgets.indexOf(slot)
    // Slots on a phone are found by their index.
    for (const slots of [widgets, phoneSlots]) if (Array.isArray(slots)) slots.splice(index, 1)
  }
}

/** Swaps a menu entry with the one before it. */
export function moveUp(config: AppConfig, id: string): void {
  const menu = getMenu(config)
  const oldIndex = menu.findIndex((entry) => entry.id === id)
  if (oldIndex > 0) menu.splice(oldIndex - 1, 0, ...menu.splice(oldIndex, 1))
  for (const [index, entry] of menu.entries()) entry.index = index
}

/** The menu's entries in the order that users see. */
export function getMenu({ widgetPool }: Partial<AppConfig>): ConfigElement[] {
  const { widgets = [], groups = [] } = widgetPool ?? {}
  return sortByIndex([...widgets, ...groups])
}

/** The index for an entry that is added at the end. */
export function getNextIndex({ widgetOnScreen, widgetPool }: Sections): number {
  const all = [...getTools(widgetOnScreen), ...getMenu({ widgetPool })]
  return 1 + Math.max(-1, ...all.map(({ index = -1 }) => index))
}

/** Sorts entries by index, and renumbers them if an index is missing or used twice. */
export function sortByIndex(entries: ConfigElement[]): ConfigElement[] {
  const sortKey = ({ index = Number.MAX_SAFE_INTEGER }: ConfigElement) => index
  const sorted = entries.sort((a, b) => sortKey(a) - sortKey(b))
  const indexes = new Set(sorted.map(({ index }) => index))
  if (indexes.size < sorted.length || indexes.has(undefined))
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

export function isThemeWidget({ uri = '' }: { uri?: string | undefined }): boolean {
  return uri.startsWith('themes/')
}

/** Whether a panel comes with a theme, or keeps widgets for one. */
export function isThemeGroup({ panel, widgets }: GroupElement): boolean {
  return !!panel?.uri?.startsWith('themes/') || widgets.some(isThemeWidget)
}

/** These tools open from an icon. If they were always open, they would cover the slots beside theirs. */
const largeTools = 'Summary InfoSummary IncidentAnalysis SituationAwareness Swipe TimeSlider'
  .split(' ')
  .map((name) => `widgets/${name}/Widget`)

export function isLarge({ uri = '' }: Partial<WidgetElement>): boolean {
  return largeTools.includes(uri)
}

/** Whether a tool opens from an icon. The others are always open on the map. */
function opensFromIcon(tool: WidgetElement): boolean {
  return tool.inPanel !== false || !!tool.closeable || isLarge(tool)
}

function getTools({ widgets = [], groups = [] }: Section = {}): WidgetElement[] {
  return [...widgets, ...groups.flatMap((group) => group.widgets)]
}
