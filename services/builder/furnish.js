/** How the menu opens groups, also after a theme that has no menu. */
let menuSettings

/**
 * A theme's layout with the application's own widgets in it. What the layout has a place for goes there, with
 * the settings that it was given. Tools go into the theme's menu; where it has none, into the free places.
 */
export default function furnish(layoutConfig, live) {
  const layout = structuredClone(layoutConfig)
  const { widgetOnScreen, widgetPool } = live.getCleanConfig()
  const places = layout.widgetOnScreen.widgets
  const { widgets: wholePool = [], groups = [] } = widgetPool
  const authorsPool = wholePool.filter((widget) => !widget.isPreconfiguredInTheme)
  // Some menus hold navigation and search themselves.
  const inMenu = (layout.widgetPool?.widgets ?? []).filter(
    ({ uri }) => !authorsPool.some((widget) => widget.uri === uri),
  )
  const fixed = [...places, ...inGroups(layout.widgetOnScreen), ...inMenu]

  const inPanel = ({ id }) => live.getConfigElementById(id).inPanel !== false
  const isTool = (widget) => widget.closeable || inPanel(widget)
  const wasInMenu = (widget) => widget.isPreconfiguredInTheme && !isTool(widget)
  const pool = wholePool.filter((widget) => !wasInMenu(widget))
  const placed = [
    ...(widgetOnScreen.widgets ?? []),
    ...inGroups(widgetOnScreen),
    // A search that nobody set up came with that menu, and goes with it.
    ...wholePool.filter((widget) => wasInMenu(widget) && widget.config),
  ].filter(({ uri }) => uri)
  const menu = places.find(isMenu)
  const oldMenu = placed.find(isMenu)
  if (oldMenu) menuSettings = oldMenu.config
  if (menu) menu.config = menuSettings
  for (const place of fixed) {
    const own = placed.find(({ uri }) => uri === place.uri)
    // A layout may have a place for what it doesn't show by itself.
    if (own) Object.assign(place, { visible: true }, own, { position: place.position })
  }

  // Headers and footers stay with their theme.
  const others = placed.filter(
    ({ uri }) => !uri.startsWith('themes/') && !fixed.some((place) => place.uri === uri),
  )
  if (!menu) {
    const inOrder = [...pool, ...groups].sort((a, b) => a.index - b.index)
    const all = inOrder.flatMap((entry) => entry.widgets ?? [entry])
    for (const widget of inGroups(layout.widgetOnScreen)) {
      const { id: _id, ...own } = all.find(({ uri }) => uri === widget.uri) ?? {}
      Object.assign(widget, own)
    }
    const tools = all.filter((tool) => tool.visible !== false && !isIn(fixed, tool))
    // What opens without a panel gets an icon, too, in the place of standing there for good.
    fill(layout, [...others, ...tools.map((tool) => (inPanel(tool) ? tool : { ...tool, closeable: true }))])
    return layout
  }
  // The application takes over the pool that the author made, not what came with a theme.
  const taken = [...authorsPool, ...groups.flatMap((g) => g.widgets)]
  const tools = [...others.filter(isTool), ...pool].filter((tool) => !isIn(taken, tool))
  layout.widgetPool = { ...layout.widgetPool, widgets: [...inMenu, ...tools] }
  fill(
    layout,
    others.filter((widget) => !isTool(widget)),
  )
  return layout
}

function fill({ widgetOnScreen, mobileLayout }, widgets) {
  const waiting = widgets.filter((widget, i) => !isIn(widgets.slice(0, i), widget))
  // What is wider than an icon, such as a search box, comes after the others, so that it covers none.
  waiting.sort((a, b) => !!widthOf(a) - !!widthOf(b))
  for (const [i, place] of widgetOnScreen.widgets.entries()) {
    if (place.uri) continue
    const { id: _id, ...widget } = waiting.shift() ?? {}
    const width = widthOf(widget)
    Object.assign(place, widget, { position: { ...place.position, width } })
    const onPhone = mobileLayout?.widgetOnScreen?.widgets[i]
    if (width && onPhone) onPhone.position.width = 'calc(100vw - 120px)'
  }
}

const widthOf = ({ position }) => position?.width

const inGroups = ({ groups = [] }) => groups.flatMap(({ widgets }) => widgets)

/** The same widget may be there twice, for two tasks. */
const isIn = (widgets, tool) => widgets.some((widget) => taskOf(widget) === taskOf(tool))
export const taskOf = ({ uri, label, config }) => JSON.stringify([uri, label, config])

/** A theme's header shows the pool. */
export const isMenu = ({ uri }) => /^themes\/.*Controller\/Widget$/.test(uri)

/**
 * A theme without a menu shows the pool's tools in places of their own. The pool keeps them for the next menu,
 * with the same settings.
 */
export function twinsOf(element, live) {
  const widgets = []
  live.visitElement((other) => other.uri && widgets.push(other))
  if (hasMenu(live)) return []
  return widgets.filter(
    (other) => other.isOnScreen !== element.isOnScreen && taskOf(other) === taskOf(element),
  )
}

export const hasMenu = ({ widgetOnScreen }) =>
  !!widgetOnScreen.widgets?.some((widget) => widget.uri && isMenu(widget))
