import type { AppConfig, ConfigElement, LiveAppConfig } from 'kesto/AppConfig'
import type ConfigLoader from 'kesto/ConfigLoader'
import type ConfigManager from 'kesto/ConfigManager'
import type { TakeTopics } from 'kesto/ConfigManager'
import type Popup from 'kesto/controls/Popup'
import shared from 'kesto/shared/utils'
import type WidgetManager from 'kesto/WidgetManager'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type topic from 'toolkit/topic'
import { isGroup, link, renew } from './made'
import { application } from './page'
import StoredConfig from './StoredConfig'

/** The application's modules that this page requests by ID. */
interface Modules {
  'kesto/ConfigLoader': typeof ConfigLoader
  'kesto/ConfigManager': typeof ConfigManager
  'kesto/WidgetManager': typeof WidgetManager
  'kesto/controls/Popup': typeof Popup
}
type Load = <Id extends keyof Modules>(id: Id) => Promise<Modules[Id]>

/** The application in the frame, once its configuration has loaded. */
interface Running {
  module: Load
  topic: typeof topic
  loader: ConfigLoader
  manager: ConfigManager
  stored: StoredConfig
}

type Mode = 'config' | 'preview'

type Host = Window & {
  setConfigViewerTopic?: TakeTopics
  setPreviewViewerTopic?: TakeTopics
  configWindow?: Window | null
  previewWindow?: Window | null
}

/** Topics that don't change the configuration. */
const passing = ['syncExtent', 'actionTriggered']

/**
 * The application that the user builds, in a frame. It receives each change, and provides the configuration to save.
 */
export default class FramedApplication extends Control<{ shown: LiveAppConfig }> {
  mode: Mode = 'config'
  /** How many changes were made since the configuration was opened, and how many of them are saved. */
  changes = 0
  #saved = 0
  /** The number of changes that were requested, but aren't done yet. */
  #waiting = 0
  #last: Promise<unknown> = Promise.resolve()
  /** Resolves when another configuration is opened. */
  #gone: Promise<void> | undefined
  #leave = () => {}
  #frame = make('iframe')
  #running: Running | undefined

  constructor(node: HTMLElement) {
    super({ template: '<main></main>' }, node)
    this.listen(window, 'beforeunload', (event) => {
      if (this.hasChanges) event.preventDefault()
    })
  }

  private get hasChanges(): boolean {
    return this.#waiting > 0 || this.changes > this.#saved
  }

  /** Whether restarting the application would lose work in it, such as a drawing. */
  private get isWorkedIn(): boolean {
    const { contentWindow } = this.#frame
    return !!contentWindow && !contentWindow.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  }

  /** Asks the user, if necessary, whether to open something else without saving the changes. */
  mayGo(): boolean {
    const isAsked = this.hasChanges || this.isWorkedIn
    return !isAsked || confirm('Your changes haven’t been saved. Open another application anyway?')
  }

  /**
   * Asks the user, if necessary, whether to restart the application. That keeps settings, but loses work on the map.
   */
  mayRestart(): boolean {
    return !this.isWorkedIn || confirm('Your work on the map hasn’t been saved. Continue anyway?')
  }

  /** The window of the application's frame. */
  get window(): Window & typeof globalThis {
    return this.#frame.contentWindow as Window & typeof globalThis
  }

  get isRunning(): boolean {
    return !!this.#running
  }

  private get running(): Running {
    if (!this.#running) throw new Error('The application hasn’t loaded yet.')
    return this.#running
  }

  /** Returns a module as the application itself uses it. */
  module: Load = (id) => this.running.module(id)

  /** Like `queue`, but fails if the application hasn't loaded yet. */
  async change(make: () => unknown): Promise<void> {
    void this.running
    await this.queue(make)
  }

  /**
   * Runs changes one after the other, each on the result of the one before. They wait for the application to load, and
   * are dropped when something else is opened.
   */
  async queue(make: () => unknown): Promise<void> {
    const gone = this.#gone
    const isThere = () => gone === this.#gone
    const done = this.#last.then(() => isThere() && Promise.race([make(), gone]))
    const end = () => {
      this.#waiting--
      this.show()
    }
    this.#waiting++
    this.#last = done.then(end, end)
    await done.catch((error) => {
      if (isThere()) throw error
    })
  }

  /** Resolves once all changes requested so far are done. */
  async settled(): Promise<void> {
    if (this.isRunning) await this.#last
  }

  publish(name: string, data: unknown): Promise<void> {
    return this.queue(() => this.send(name, data))
  }

  /** Sends a topic. Call this only within a change. */
  send(name: string, data: unknown): void {
    if (!passing.includes(name)) this.changes++
    this.running.topic.publish(`builder/${name}`, data)
  }

  changeElement(element: ConfigElement, changes: Partial<ConfigElement>): Promise<void> {
    return this.change(() => {
      const now = this.find(element)
      if (now) this.send(isGroup(now) ? 'groupChanged' : 'widgetChanged', { ...now, ...changes })
    })
  }

  /**
   * Returns the current state of an element, wherever a theme has put it. Undefined if it was removed, even if another
   * one has its ID now.
   */
  find<Element extends ConfigElement>({ id, uri }: Element): Element | undefined {
    const element = this.current.getConfigElementById(id) as Element | undefined
    return element?.uri === uri ? element : undefined
  }

  /** The current configuration, with all changes. Even in a narrow frame, it has the positions for a desktop. */
  get current(): LiveAppConfig {
    const live = this.running.manager.getAppConfig()
    const desktop = live._originConfig
    if (!desktop) return live
    return Object.assign(desktop, {
      getConfigElementById: (id: string) => shared.getConfigElementById(desktop, id),
      getConfigElementsByName: (name: string) => shared.getConfigElementsByName(desktop, name),
      visitElement: (callback: Parameters<typeof shared.visitElement>[1]) =>
        shared.visitElement(desktop, callback),
      getCleanConfig: live.getCleanConfig,
    })
  }

  /** The current configuration as it has to be saved. */
  get stored(): AppConfig {
    return this.running.stored.save(renew(this.current.getCleanConfig()))
  }

  /** Notes that the current state is saved, or the one after the given number of changes. */
  noteSaved(upTo = this.changes): void {
    this.#saved = Math.max(this.#saved, upTo)
  }

  /** Throws if this isn't a valid configuration. The current application keeps running. */
  check(config: AppConfig): void {
    const reason = this.#running?.loader.checkConfig(config)
    if (reason) throw new Error(reason)
  }

  /**
   * Restarts the application in one of its builder modes. If that fails, shows the error, and a button to try again.
   */
  open(read: () => AppConfig | Promise<AppConfig>, mode = this.mode): Promise<void> {
    this.mode = mode
    this.#running = undefined
    this.#leave()
    this.#gone = new Promise((resolve) => (this.#leave = resolve))
    let begin = () => {}
    this.#last = Promise.race([this.#gone, new Promise<void>((resolve) => (begin = resolve))])
    return this.load(
      async (signal) => {
        const [config, { module, topic }] = await Promise.all([read(), this.start()])
        const [Loader, Manager] = await Promise.all([
          module('kesto/ConfigLoader'),
          module('kesto/ConfigManager'),
          // Load these now: if the application is updated in the meantime, they would be of another version later.
          module('kesto/WidgetManager'),
          module('kesto/controls/Popup'),
        ])
        const [loader, manager] = [Loader.getInstance(), Manager.getInstance()]
        const { stored, complete } = await loader.prepare(config)
        signal.throwIfAborted()
        link(complete)
        topic.publish('builder/setAppConfig', complete)
        const derived = renew(manager.getAppConfig().getCleanConfig())
        return { module, topic, loader, manager, stored: new StoredConfig(stored, derived, config) }
      },
      (running) => {
        this.#running = running
        running.topic.subscribe('appConfigChanged', () => this.show())
        this.emit('shown', this.current)
        begin()
      },
    )
  }

  /** Reports the configuration, but not while changes are pending: the form would show old values. */
  private show(): void {
    if (!this.#waiting && this.#running) this.emit('shown', this.current)
  }

  /** Resolves once the application has subscribed to its topics. */
  private start(): Promise<Pick<Running, 'module' | 'topic'>> {
    const host = window as Host
    const locale = new URLSearchParams(location.search).get('locale')
    const frame = make('iframe', '', { id: 'application', title: 'Application' })
    frame.src = `${application}?mode=${this.mode}${locale ? `&locale=${encodeURIComponent(locale)}` : ''}`
    return new Promise((resolve) => {
      host.setConfigViewerTopic = host.setPreviewViewerTopic = (topic, module) =>
        resolve({ topic, module: module as Load })
      // The user has already confirmed leaving the old frame, and its page would ask again.
      this.#frame.remove()
      this.domNode.prepend(frame)
      this.#frame = frame
      // The application checks these to find out that it runs in the builder.
      host.configWindow = this.mode === 'config' ? frame.contentWindow : undefined
      host.previewWindow = this.mode === 'preview' ? frame.contentWindow : undefined
    })
  }

  /** Gives the application a configuration that is based on the current one. */
  async replace(config: AppConfig): Promise<void> {
    const complete = await this.withManifests(config)
    const mapOptions = structuredClone(config.map.mapOptions)
    this.send('setAppConfig', complete)
    // `setAppConfig` deletes options of the map, so that the map stays as it is. Restore them for saving.
    if (mapOptions) this.send('mapOptionsChanged', mapOptions)
  }

  /** Loads the widgets' manifests, because the application doesn't do that for a configuration that it receives. */
  withManifests<Config extends AppConfig>(config: Config): Promise<Config> {
    const { loader } = this.running
    loader.addNeedValues(config)
    // Wait for slow manifests: without them, a change could damage the configuration.
    return loader.loadWidgetsManifest(config, 60_000) as Promise<Config>
  }
}
