import { readJSON } from '../toolkit/files.js'
import application from './application.js'
import { hasMenu, twinsOf } from './furnish.js'
import { $, make, on } from './page.js'
import openSettings from './settings.js'

/** What every widget of the application's folder is called, looks like and needs. */
let known
let isMenuShown = false

on($('search'), 'input', filter)
on($('search'), 'keydown', (event) => event.key === 'Enter' && event.preventDefault())

/** The application's tools, and below them those that it could have. */
export async function showTools(live) {
  known ??= await readKnown()
  const { widgetOnScreen, widgetPool } = live
  const onMap = [...(widgetOnScreen.groups ?? []), ...(widgetOnScreen.widgets ?? [])]
  const pool = [...(widgetPool.groups ?? []), ...(widgetPool.widgets ?? [])].sort((a, b) => a.index - b.index)
  isMenuShown = hasMenu(live)
  const waiting = pool
    .flatMap((entry) => entry.widgets ?? [entry])
    .filter((tool) => !twinsOf(tool, live).length)
  const { activeElement } = document
  $('widgets').replaceChildren(
    ...(isMenuShown
      ? [
          list(
            'In the menu',
            pool.flatMap((entry, i) => rowsOf(entry, pool[i - 1])),
          ),
        ]
      : []),
    list(
      'On the map',
      onMap.flatMap((entry) => rowsOf(entry)),
    ),
    ...(isMenuShown ? [] : [list('Not shown: this theme has no menu', waiting.map(makeOffer))]),
  )
  const used = new Set()
  live.visitElement(({ uri }) => used.add(uri))
  const others = known.filter(({ uri, supportMultiInstance }) => supportMultiInstance || !used.has(uri))
  $('more').replaceChildren(list('Add', others.map(makeOffer)))
  filter()
  focus(activeElement.dataset.key)
}

/**
 * Lists are made anew after each change; who works with the keyboard stays at the same button, or at least
 * at the same tool.
 */
function focus(key = '') {
  const all = [...$('tools').querySelectorAll('[data-key]')]
  const [id] = key.split(' ')
  const place =
    all.find((node) => node.dataset.key === key) ?? all.find((node) => node.dataset.key.startsWith(`${id} `))
  if (key) place?.focus()
}

async function readKnown() {
  const widgets = (await readJSON('widgets.json')).map((uri) => ({ uri }))
  const ConfigLoader = await application.load('kesto/ConfigLoader')
  const loader = ConfigLoader.getInstance()
  const pool = { map: {}, widgetPool: { widgets } }
  loader.addNeedValues(pool)
  await loader.loadWidgetsManifest(pool)
  const isSample = ({ uri }) => uri.split('/').length > 3
  return widgets
    .filter(({ manifest }) => manifest)
    .map(({ uri, label, icon, inPanel, supportMultiInstance }) => ({
      uri,
      label,
      icon,
      inPanel,
      supportMultiInstance,
    }))
    .sort((a, b) => isSample(a) - isSample(b) || a.label.localeCompare(b.label))
}

function list(title, rows) {
  return make('section', { hidden: !rows.length }, make('h2', {}, title), make('ul', {}, ...rows))
}

/** A group is followed by its widgets. */
function rowsOf(entry, former) {
  if (!entry.widgets) return entry.uri ? [row(entry, former)] : []
  return [row(entry, former), ...entry.widgets.map((widget) => row(widget, undefined, 'inner'))]
}

function row(element, former, className = '') {
  const { id, visible, hasSettingPage } = element
  const name = element.label || element.name
  const box = make('input', { type: 'checkbox', checked: visible !== false })
  box.dataset.key = `${id} box`
  on(box, 'change', async () => {
    const change = element.widgets ? 'groupChanged' : 'widgetChanged'
    for (const twin of [element, ...twinsOf(element, await application.current())])
      application.publish(change, { ...twin, visible: box.checked })
  })
  const item = make('li', { className }, make('label', {}, box, ...nameOf(element)))
  if (former) item.append(button('up', '↑', `${name}: move up`, id, () => moveUp(element, former)))
  if (hasSettingPage) {
    const open = () => openSettings(element, () => focus(`${id} settings`))
    item.append(button('settings', 'Settings', `${name}: Settings`, id, open))
  }
  return item
}

function nameOf({ icon, label, name }) {
  return [Object.assign(new Image(), { src: icon && `../${icon}`, alt: '' }), label || name]
}

function button(className, text, title, id, act) {
  const node = make('button', { type: 'button', className, title, ariaLabel: title }, text)
  node.dataset.key = `${id} ${className}`
  on(node, 'click', act)
  return node
}

function filter() {
  const text = $('search').value.trim().toLocaleLowerCase()
  for (const section of $('tools').querySelectorAll('section')) {
    const rows = [...section.querySelectorAll('li')]
    for (const item of rows) {
      const name = item.querySelector('label, .name').textContent
      item.hidden = !name.toLocaleLowerCase().includes(text)
    }
    section.hidden = rows.every((item) => item.hidden)
  }
}

/** A tool that isn't shown, with the places where it can go. */
function makeOffer(element) {
  const { uri, id, label } = element
  const item = make('li', {}, make('span', { className: 'name' }, ...nameOf(element)))
  const offer = (place, act) =>
    item.append(button(place, `+ ${place}`, `Add ${label} to the ${place}`, id ?? uri, act))
  if (isMenuShown) offer('menu', () => addToMenu(uri))
  offer('map', () => addToMap(element))
  return item
}

async function addToMenu(uri) {
  const live = await application.current()
  const { widgetPool } = live
  widgetPool.widgets = [...(widgetPool.widgets ?? []), { uri }]
  const ConfigLoader = await application.load('kesto/ConfigLoader')
  const loader = ConfigLoader.getInstance()
  loader.addNeedValues(live)
  await loader.loadWidgetsManifest(live)
  await changePool(widgetPool)
}

async function moveUp(element, former) {
  const { widgetPool } = await application.current()
  const all = [...(widgetPool.widgets ?? []), ...(widgetPool.groups ?? [])]
  const [one, other] = [element, former].map(({ id }) => all.find((entry) => entry.id === id))
  ;[one.index, other.index] = [other.index, one.index]
  await changePool(widgetPool)
}

async function changePool({ widgets, groups = [] }) {
  const WidgetManager = await application.load('kesto/WidgetManager')
  const [controller] = WidgetManager.getInstance().getControllerWidgets()
  application.publish('widgetPoolChanged', { widgets, groups, controllerId: controller?.id })
}

/** Into the first free place of the theme, or below the buttons at the map's edge. */
async function addToMap({ uri, id, inPanel }) {
  const next = await application.clean()
  const { widgets: pool = [], groups = [] } = next.widgetPool
  // A tool that waits in the pool stays there as well, for the next theme with a menu.
  const stored = [...pool, ...groups.flatMap(({ widgets }) => widgets)].find((tool) => tool.id === id)
  if (stored) delete stored.visible
  const { id: _id, index: _index, ...own } = stored ?? { uri }
  if (stored && !inPanel) own.closeable = true
  const widgets = (next.widgetOnScreen.widgets ??= [])
  const free = widgets.find((widget) => !widget.uri)
  if (free) Object.assign(free, own, { position: free.position })
  else widgets.push({ ...own, position: { left: 10, top: lowest(widgets) + 45, relativeTo: 'map' } })
  await application.change(next)
}

function lowest(widgets) {
  const atEdge = widgets.map(({ position }) => position).filter((place) => place?.left === 10 && place.top)
  return Math.max(142, ...atEdge.map(({ top }) => top))
}
