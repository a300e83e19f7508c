/** The application in the frame: its own modules, its configuration, and what it is told. */
let frame = document.getElementById('application')

/** Its event bus, which it hands over once it listens. */
let topic
/** The configuration as it was opened. */
let configured
/** What the application made of the addresses in it. */
let completed
let mode = 'config'
/** How much was changed since the configuration was opened, and how much of that is also elsewhere. */
let changes = 0
let saved = 0
let whenShown = () => {}

/** Topics that leave the configuration as it is. */
const passing = ['syncExtent', 'actionTriggered']

/** The application completes these for the page that it runs on; what is saved has to open anywhere. */
const addresses = [['portalUrl'], ['map', 'portalUrl'], ['geometryService']]

window.setConfigViewerTopic = window.setPreviewViewerTopic = (bus) => {
  topic = bus
  topic.subscribe('appConfigChanged', () => void whenShown())
  whenShown(show())
}

addEventListener('beforeunload', (event) => {
  if (hasChanges()) event.preventDefault()
})

const hasChanges = () => changes > saved

/** Whether something in the application, such as a drawing, goes when it is started anew. */
const isWorkedIn = () => !application.window.dispatchEvent(new Event('beforeunload', { cancelable: true }))

const application = {
  get mode() {
    return mode
  },

  get changes() {
    return changes
  },

  get window() {
    return frame.contentWindow
  },

  /** Whether what was changed may go, now that something else is opened. */
  mayGo() {
    const isAsked = hasChanges() || isWorkedIn()
    return !isAsked || confirm('What you changed isn’t saved. Open something else all the same?')
  },

  /** Whether the application may be started anew with all its settings. */
  mayRestart() {
    return !isWorkedIn() || confirm('What you did on the map isn’t saved. Go on all the same?')
  },

  /** Called after every change; at the first time with the promise that the application is there. */
  onShown(callback) {
    whenShown = callback
  },

  /** A module as the application's page has it. */
  async load(id) {
    const module = await frame.contentWindow.Function('id', 'return import(id)')(id)
    return module.default
  },

  publish(name, data) {
    if (!passing.includes(name)) changes++
    topic?.publish(`builder/${name}`, data)
  },

  /** The configuration as the application has it now, with all changes. */
  async current() {
    const ConfigManager = await application.load('kesto/ConfigManager')
    return ConfigManager.getInstance().getAppConfig()
  },

  /** The form in which it is stored. */
  async clean() {
    const clean = (await application.current()).getCleanConfig()
    for (const path of addresses) {
      if (find(clean, path) === find(completed, path)) put(clean, path, find(configured, path))
    }
    return clean
  },

  /** Starts the application anew, in one of its builder modes. */
  async open(config, nextMode = mode) {
    if (topic) await check(config)
    configured = config
    mode = nextMode
    topic = undefined
    const locale = new URLSearchParams(location.search).get('locale')
    // The former one was asked about already, and its page would ask once more.
    const former = frame
    frame = former.cloneNode()
    frame.src = `../?mode=${mode}${locale ? `&locale=${encodeURIComponent(locale)}` : ''}`
    former.replaceWith(frame)
    // The application looks here to know that it runs in the builder.
    window.configWindow = mode === 'config' ? frame.contentWindow : undefined
    window.previewWindow = mode === 'preview' ? frame.contentWindow : undefined
  },

  /** Lays out a configuration that was made of the current one. */
  change(config) {
    configured = config
    changes++
    return show()
  },

  /** What is there now is also elsewhere, or what was there after so many changes. */
  noteSaved(upTo = changes) {
    saved = upTo
  },
}
export default application

async function check(config) {
  const ConfigLoader = await application.load('kesto/ConfigLoader')
  const loader = ConfigLoader.getInstance()
  const reason = loader.checkConfig(config)
  if (reason) throw new Error(reason)
  return loader
}

/** Sends the whole configuration. Its elements must be complete: the application reads no manifests here. */
async function show() {
  const loader = await check(configured)
  const complete = loader._upgradeAppConfig(structuredClone(configured))
  loader.addNeedValues(complete)
  await Promise.all([loader.loadWidgetsManifest(complete), askPortal(complete)])
  await loader._upgradeAllWidgetsConfig(complete)
  topic.publish('builder/setAppConfig', complete)
  completed = (await application.current()).getCleanConfig()
}

/** Outside the builder the application asks the portal itself for what a configuration leaves out. */
async function askPortal(complete) {
  const portalUtils = await application.load('kesto/portalUtils')
  complete.portalUrl ??= '/portal'
  const { helperServices } = await portalUtils.getPortalSelfInfo(complete.portalUrl)
  complete.geometryService ||= helperServices?.geometry?.url
  const { map } = complete
  if (!map.itemId && !map.basemaps && !map.operationallayers)
    map.itemId = await portalUtils.getDefaultWebMap(complete.portalUrl)
}

function find(record, path) {
  return path.reduce((value, key) => value?.[key], record)
}

function put(record, path, value) {
  const owner = find(record, path.slice(0, -1))
  const key = path.at(-1)
  if (value === undefined) delete owner[key]
  else owner[key] = value
}
