import furnish, { isMenu, taskOf } from './furnish.js'

const $ = (id) => document.getElementById(id)
const frame = $('application')

/** The application's event bus, which it hands over once it listens. */
let topic
let config
/** The layout that was chosen here; no configuration tells of which it came. */
let layout
let mode = 'config'
const themes = ['FoldableTheme', 'ZavazidOduTheme', 'PlateauTheme', 'BillboardTheme', 'DemoTheme']

// The windows in the frame share the sign-in of this page, so it outlasts them.
await import('../corvane/IdentityManager.js')

window.setConfigViewerTopic = window.setPreviewViewerTopic = (bus) => {
  topic = bus
  topic.subscribe('appConfigChanged', () => void fill())
  void show().catch(tell)
}

/** The application's own modules, as its page has them. */
function load(id) {
  return frame.contentWindow
    .Function(
      'id',
      'return import(id)',
    )(id)
    .then((module) => module.default)
}

function open(nextMode) {
  mode = nextMode
  topic = undefined
  const locale = new URLSearchParams(location.search).get('locale')
  frame.src = `../?mode=${mode}${locale ? `&locale=${encodeURIComponent(locale)}` : ''}`
  // The application looks here to know that it runs in the builder.
  window.configWindow = mode === 'config' ? frame.contentWindow : undefined
  window.previewWindow = mode === 'preview' ? frame.contentWindow : undefined
  $('preview').textContent = mode === 'config' ? 'Preview' : 'Back to editing'
}

function publish(name, data) {
  topic?.publish(`builder/${name}`, data)
}

/** Sends the whole configuration. Its elements must be complete: the application reads no manifests here. */
async function show() {
  const ConfigLoader = await load('kesto/ConfigLoader')
  const loader = ConfigLoader.getInstance()
  const complete = structuredClone(config)
  loader.addNeedValues(complete)
  await Promise.all([loader.loadWidgetsManifest(complete), nameGeometryService(complete)])
  publish('setAppConfig', complete)
  await fill()
}

/** Outside the builder the application asks the portal itself. */
async function nameGeometryService(complete) {
  const portalUtils = await load('kesto/portalUtils')
  const { helperServices } = await portalUtils.getPortalSelfInfo(complete.portalUrl)
  complete.geometryService ||= helperServices?.geometry?.url
}

/** The configuration as the application has it now, with all changes. */
async function current() {
  const ConfigManager = await load('kesto/ConfigManager')
  return ConfigManager.getInstance().getAppConfig()
}

async function fill() {
  const live = await current()
  $('title').value = live.title ?? ''
  $('map').value = live.map.itemId ?? ''
  await fillLooks(live.theme)
  const rows = []
  live.visitElement((element) => {
    if (element.uri && (element.isOnScreen || !twinsOf(element, live).length)) rows.push(row(element))
  })
  const { id } = document.activeElement.dataset
  $('widgets').replaceChildren(...rows)
  if (id) focusSettings(id)
}

function focusSettings(id) {
  $('widgets')
    .querySelector(`[data-id="${CSS.escape(id)}"]`)
    ?.focus()
}

/**
 * A theme without a menu shows the pool's tools in places of their own. The pool keeps them for the next menu,
 * with the same settings.
 */
function twinsOf(element, live) {
  const widgets = []
  live.visitElement((other) => other.uri && widgets.push(other))
  if (widgets.some((widget) => widget.isOnScreen && isMenu(widget))) return []
  return widgets.filter(
    (other) => other.isOnScreen !== element.isOnScreen && taskOf(other) === taskOf(element),
  )
}

/** Styles show their colour, layouts a picture of the page. */
async function fillLooks({ name: theme = '', styles: [current] = [] } = {}) {
  if ($('styles').dataset.theme !== theme) {
    $('theme').value = $('styles').dataset.theme = theme
    const none = { styles: [], layouts: [] }
    const { styles, layouts } = await read(`../themes/${theme}/manifest.json`).catch(() => none)
    $('styles').replaceChildren(...styles.map(makeSwatch))
    $('layouts').replaceChildren(...layouts.map((layout) => makePreview(theme, layout)))
  }
  for (const box of document.querySelectorAll('.choices input'))
    box.checked = box.value === (box.name === 'style' ? current : layout)
}

function makeSwatch({ name, label, styleColor }) {
  const swatch = makeChoice('style', name, label)
  swatch.style.backgroundColor = styleColor
  return swatch
}

function makePreview(theme, { name, label, description = '' }) {
  const item = makeChoice('layout', name, label)
  const picture = frame.contentWindow.isRTL ? 'icon_rtl.png' : 'icon.png'
  const src = `../themes/${theme}/layouts/${name}/${picture}`
  item.append(Object.assign(new Image(240, 150), { src, alt: '' }), label)
  item.title = description
  return item
}

function makeChoice(name, value, title) {
  const label = Object.assign(document.createElement('label'), { title })
  const box = Object.assign(document.createElement('input'), { type: 'radio', name, value, ariaLabel: title })
  box.addEventListener('change', () => void Promise.resolve(changes[name](value)).catch(tell))
  label.append(box)
  return label
}

function row(element) {
  const item = document.createElement('li')
  const label = document.createElement('label')
  const box = Object.assign(document.createElement('input'), {
    type: 'checkbox',
    checked: element.visible !== false,
  })
  box.addEventListener('change', () => publish('widgetChanged', { ...element, visible: box.checked }))
  label.append(box, element.label || element.name)
  item.append(label)
  if (element.hasSettingPage) {
    const button = Object.assign(document.createElement('button'), {
      type: 'button',
      textContent: 'Settings',
    })
    button.dataset.id = element.id
    button.addEventListener('click', () => void openSettings(element).catch(tell))
    item.append(button)
  }
  return item
}

/** The settings page stands in a dialog of the application, whose controls it is made of. */
async function openSettings(element) {
  const [WidgetManager, Popup] = await Promise.all([
    load('kesto/WidgetManager'),
    load('kesto/controls/Popup'),
  ])
  const manager = WidgetManager.getInstance()
  // Pages change what they are given, also when the user cancels. Loading notes the version of the settings.
  const edition = structuredClone(element)
  edition.config = await manager.tryLoadWidgetConfig(edition)
  const page = await manager.loadWidgetSettingPage(edition)
  const dialog = new Popup({
    titleLabel: element.label,
    content: page,
    width: 840,
    height: 560,
    onClose: () => {
      page.destroy()
      // Once the dialog is gone, who works with the keyboard goes on where it was opened.
      queueMicrotask(() => focusSettings(element.id))
    },
    buttons: [
      {
        label: 'OK',
        onClick: async () => {
          // What this browser kept of a widget gives way to the new settings.
          const edited = await page.getConfig(true)
          if (edited === false) return
          dialog.close()
          const { version } = edition
          for (const twin of [element, ...twinsOf(element, await current())])
            publish('widgetChanged', { ...twin, version, config: edited })
        },
      },
      { label: 'Cancel', classNames: ['kesto-btn-vacation'] },
    ],
  })
  page.startup()
}

async function read(address) {
  const response = await fetch(address)
  if (!response.ok) throw new Error(`${address} answered ${response.status}.`)
  const answer = await response.json()
  if (answer.error) throw new Error(answer.error.message)
  return answer
}

function tell(error) {
  console.error(error)
  $('message').textContent = error.message
}

/** Lays the application out anew, with all that it has, in one of a theme's layouts. */
async function layOut(name, layoutName = 'default') {
  const [{ version, styles }, layoutConfig, live] = await Promise.all([
    read(`../themes/${name}/manifest.json`),
    read(`../themes/${name}/layouts/${layoutName}/config.json`),
    current(),
  ])
  const style = name === live.theme?.name ? live.theme.styles[0] : styles[0].name
  layout = layoutName
  publish('themeChanged', {
    getName: () => name,
    getVersion: () => version,
    getStyles: () => styles,
    getCurrentStyle: () => ({ name: style }),
    getCurrentLayout: () => ({ name: layoutName, layoutConfig: furnish(layoutConfig, live) }),
  })
}

async function save() {
  const live = await current()
  return live.getCleanConfig()
}

const portal = '/portal/sharing/rest'
const changes = {
  title: () => publish('appAttributeChanged', { title: $('title').value }),
  map: () => publish('mapChanged', { itemId: $('map').value }),
  theme: () => layOut($('theme').value),
  style: (name) => publish('styleChanged', { name }),
  layout: (name) => layOut($('theme').value, name),
  source: async () => {
    config = await read($('source').value)
    layout = undefined
    open(mode)
  },
}
for (const [id, apply] of Object.entries(changes)) {
  $(id)?.addEventListener('change', () => void Promise.resolve(apply()).catch(tell))
}

$('add').addEventListener('click', async () => {
  const uri = $('uri').value.trim()
  if ($('pool').checked) return addToPool({ uri }).catch(tell)
  const next = await save()
  const widgets = (next.widgetOnScreen.widgets ??= [])
  const place = widgets.find((widget) => !widget.uri)
  if (place) place.uri = uri
  else widgets.push({ uri, position: { left: 10, top: 187, relativeTo: 'map' } })
  config = next
  await show().catch(tell)
})

async function addToPool(element) {
  const live = await current()
  const { widgets = [], groups = [] } = live.widgetPool
  live.widgetPool.widgets = [...widgets, element]
  const ConfigLoader = await load('kesto/ConfigLoader')
  const loader = ConfigLoader.getInstance()
  loader.addNeedValues(live)
  await loader.loadWidgetsManifest(live)
  const WidgetManager = await load('kesto/WidgetManager')
  const [controller] = WidgetManager.getInstance().getControllerWidgets()
  publish('widgetPoolChanged', { widgets: live.widgetPool.widgets, groups, controllerId: controller?.id })
}

/** What each topic carries, made of what the application shows now. */
const examples = {
  widgetChanged: (live) => live.widgetOnScreen.widgets[0],
  groupChanged: (live) => live.widgetPool.groups?.[0] ?? live.widgetOnScreen.groups?.[0],
  widgetPoolChanged: (live) => ({ ...live.widgetPool, panel: undefined, controllerId: '' }),
  openAtStartChange: (live) => ({ id: live.widgetOnScreen.widgets[0]?.id, isOnScreen: true }),
  loadingPageChanged: (live) => ({ backgroundColor: live.loadingPage?.backgroundColor ?? '#508dca' }),
  mapChanged: (live) => ({ itemId: live.map.itemId }),
  mapOptionsChanged: () => ({ extent: extent() }),
  appAttributeChanged: ({ title, subtitle, links }) => ({ title, subtitle, links }),
  layoutChanged: (live) => ({ map: { position: live.map.position } }),
  styleChanged: (live) => ({ name: live.theme?.styles[0] }),
  syncExtent: extent,
  templateConfigChanged: (live) => live.templateConfig ?? {},
  actionTriggered: (live) => ({ elementId: live.widgetOnScreen.widgets[0]?.id, action: 'highLight' }),
}

function extent() {
  return frame.contentWindow._viewerMap?.extent.toJson()
}

async function showExample() {
  const example = examples[$('topic').value](await current())
  $('data').value = JSON.stringify(example, null, 2) ?? ''
}
$('topic').replaceChildren(...Object.keys(examples).map((name) => new Option(name)))
$('topic').addEventListener('change', () => void showExample().catch(tell))
document.querySelector('details').addEventListener('toggle', () => void showExample().catch(tell))
$('send').addEventListener('click', () => {
  try {
    publish($('topic').value, JSON.parse($('data').value))
  } catch (error) {
    tell(error)
  }
})
$('preview').addEventListener('click', async () => {
  config = await save()
  open(mode === 'config' ? 'preview' : 'config')
})
$('download').addEventListener('click', async () => {
  const text = JSON.stringify(await save(), null, 2)
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([text], { type: 'application/json' }))
  link.download = 'config.json'
  link.click()
  URL.revokeObjectURL(link.href)
})
$('publish').addEventListener('click', () => void saveInPortal().catch(tell))

async function saveInPortal() {
  const clean = await save()
  const portalUtils = await load('kesto/portalUtils')
  const own = portalUtils.getPortal(clean.portalUrl)
  await own.signIn()
  const user = await own.getUser()
  const item = {
    title: clean.title || 'Application',
    type: 'Web Mapping Application',
    tags: 'application',
    text: JSON.stringify(clean),
  }
  const { id } = await user.addItem(item)
  $('message').textContent = `Saved as item ${id}.`
  const option = new Option(item.title, `${portal}/content/items/${id}/data?f=json`, true, true)
  $('source').add(option)
}

await fillThemes()

async function fillThemes() {
  const manifests = await Promise.all(themes.map((name) => read(`../themes/${name}/manifest.json`)))
  $('theme').replaceChildren(...manifests.map(({ name, label }) => new Option(label, name)))
}

const [maps, applications] = await Promise.all([
  read(`${portal}/search?f=json&num=100&q=${encodeURIComponent('type:"Web Map"')}`),
  read(`${portal}/search?f=json&num=100&q=${encodeURIComponent('type:"Web Mapping Application"')}`),
])
$('map').replaceChildren(...maps.results.map(({ id, title }) => new Option(title, id)))
$('source').replaceChildren(
  new Option('config.json', '../config.json'),
  ...applications.results.map(
    ({ id, title }) => new Option(title, `${portal}/content/items/${id}/data?f=json`),
  ),
)
const item = new URLSearchParams(location.search).get('appid')
if (item) $('source').value = `${portal}/content/items/${encodeURIComponent(item)}/data?f=json`
config = await read($('source').value || '../config.json')
open('config')
