/** The application in the frame: its own modules, its configuration, and what it is told. */
const frame = document.getElementById('application')

/** Its event bus, which it hands over once it listens. */
let topic
/** The configuration as it was opened. */
let configured
/** What the application made of the addresses in it. */
let completed
let mode = 'config'
let hasChanges = false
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
  if (hasChanges) event.preventDefault()
})

const application = {
  get mode() {
    return mode
  },

  get window() {
    return frame.contentWindow
  },

  /** Whether what was changed may go, now that something else is opened. */
  mayGo() {
    return !hasChanges || confirm('What you changed isn’t saved. Open something else all the same?')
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
    if (!passing.includes(name)) hasChanges = true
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
    frame.src = `../?mode=${mode}${locale ? `&locale=${encodeURIComponent(locale)}` : ''}`
    // The application looks here to know that it runs in the builder.
    window.configWindow = mode === 'config' ? frame.contentWindow : undefined
    window.previewWindow = mode === 'preview' ? frame.contentWindow : undefined
  },

  /** Lays out a configuration that was made of the current one. */
  change(config) {
    configured = config
    hasChanges = true
    return show()
  },

  /** What is there now is also elsewhere. */
  noteSaved() {
    hasChanges = false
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
