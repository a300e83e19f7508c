import type { AppConfig, ConfigElement, LiveAppConfig } from 'kesto/AppConfig'
import type ConfigLoader from 'kesto/ConfigLoader'
import type ConfigManager from 'kesto/ConfigManager'
import type { ReceiveTopics } from 'kesto/ConfigManager'
import type Popup from 'kesto/controls/Popup'
import shared from 'kesto/shared/utils'
import type WidgetManager from 'kesto/WidgetManager'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type topic from 'toolkit/topic'
import { isGroup, linkMapTools, updatePool } from './authored'
import { applicationUrl } from './page'
import StoredConfig from './StoredConfig'

/** The application's modules that this page requests by ID. */
interface Modules {
  'kesto/ConfigLoader': typeof ConfigLoader
  'kesto/ConfigManager': typeof ConfigManager
  'kesto/WidgetManager': typeof WidgetManager
  'kesto/controls/Popup': typeof Popup
}
type LoadModule = <Id extends keyof Modules>(id: Id) => Promise<Modules[Id]>

/** The application in the frame, once its configuration has loaded. */
interface RunningApplication {
  loadModule: LoadModule
  topic: typeof topic
  loader: ConfigLoader
  manager: ConfigManager
  storedConfig: StoredConfig
}

type Mode = 'config' | 'preview'

type Host = Window & {
  setConfigViewerTopic?: ReceiveTopics
  setPreviewViewerTopic?: ReceiveTopics
  configWindow?: Window | null
  previewWindow?: Window | null
}

/** Topics that don't change the configuration. */
const transientTopics = ['syncExtent', 'actionTriggered']

/**
 * The application that the user builds, in a frame. It receives each change, and provides the configuration to save.
 */
export default class FramedApplication extends Control<{ configChanged: LiveAppConfig }> {
  mode: Mode = 'config'
  /** How many changes were made since the configuration was opened, and how many of them are saved. */
  changeCount = 0
  #savedChangeCount = 0
  /** The number of changes that were requested, but aren't done yet. */
  #pendingCount = 0
  #lastChange: Promise<unknown> = Promise.resolve()
  /** Resolves when another configuration is opened. */
  #closed: Promise<void> | undefined
  #resolveClosed = () => {}
  #frame = make('iframe')
  #running: RunningApplication | undefined

  constructor(node: HTMLElement) {
    super({ template: '<main></main>' }, node)
    this.listen(window, 'beforeunload', (event) => {
      if (this.hasChanges) event.preventDefault()
    })
  }

  private get hasChanges(): boolean {
    return this.#pendingCount > 0 || this.changeCount > this.#savedChangeCount
  }

  /** Whether restarting the application would lose work in it, such as a drawing. */
  private get hasUnsavedWork(): boolean {
    const { contentWindow } = this.#frame
    return !!contentWindow && !contentWindow.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  }

  /** Asks the user, if necessary, whether to open something else without saving the changes. */
  confirmClose(): boolean {
    const hasWork = this.hasChanges || this.hasUnsavedWork
    return !hasWork || confirm('Your changes haven’t been saved. Open another application anyway?')
  }

  /**
   * Asks the user, if necessary, whether to restart the application. That keeps settings, but loses work on the map.
   */
  confirmRestart(): boolean {
    return !this.hasUnsavedWork || confirm('Your work on the map hasn’t been saved. Continue anyway?')
  }

  /** The window of the application's frame. */
  get window(): Window & typeof globalThis {
    return this.#frame.contentWindow as Window & typeof globalThis
  }

  get isRunning(): boolean {
    return !!this.#running
  }

  private get running(): RunningApplication {
    if (!this.#running) throw new Error('The application hasn’t loaded yet.')
    return this.#running
  }

  /** Returns a module as the application itself uses it. */
  loadModule: LoadModule = (id) => this.running.loadModule(id)

  /** Like `queue`, but fails if the application hasn't loaded yet. */
  async change(action: () => unknown): Promise<void> {
    void this.running
    await this.queue(action)
  }

  /**
   * Runs changes one after the other, each on the result of the one before. They wait for the application to load, and
   * are dropped when something else is opened.
   */
  async queue(action: () => unknown): Promise<void> {
    const closed = this.#closed
    const isCurrent = () => closed === this.#closed
    const done = this.#lastChange.then(() => isCurrent() && Promise.race([action(), closed]))
    const finish = () => {
      this.#pendingCount--
      this.reportConfig()
    }
    this.#pendingCount++
    this.#lastChange = done.then(finish, finish)
    await done.catch((error) => {
      if (isCurrent()) throw error
    })
  }

  /** Resolves once all changes requested so far are done. */
  async settled(): Promise<void> {
    if (this.isRunning) await this.#lastChange
  }

  publish(name: string, data: unknown): Promise<void> {
    return this.queue(() => this.send(name, data))
  }

  /** Sends a topic. Call this only within a change. */
  send(name: string, data: unknown): void {
    if (!transientTopics.includes(name)) this.changeCount++
    this.running.topic.publish(`builder/${name}`, data)
  }

  changeElement(element: ConfigElement, changes: Partial<ConfigElement>): Promise<void> {
    return this.change(() => {
      const current = this.find(element)
      if (current) this.send(isGroup(current) ? 'groupChanged' : 'widgetChanged', { ...current, ...changes })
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
  get configToSave(): AppConfig {
    return this.running.storedConfig.save(updatePool(this.current.getCleanConfig()))
  }

  /** Marks the current state as saved, or the state after the given number of changes. */
  markSaved(savedChangeCount = this.changeCount): void {
    this.#savedChangeCount = Math.max(this.#savedChangeCount, savedChangeCount)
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
    this.#resolveClosed()
    this.#closed = new Promise((resolve) => (this.#resolveClosed = resolve))
    let startChanges = () => {}
    this.#lastChange = Promise.race([this.#closed, new Promise<void>((resolve) => (startChanges = resolve))])
    return this.load(
      async (signal) => {
        const [config, { loadModule, topic }] = await Promise.all([read(), this.loadFrame()])
        const [Loader, Manager] = await Promise.all([
          loadModule('kesto/ConfigLoader'),
          loadModule('kesto/ConfigManager'),
          // Load these now: if the application is updated in the meantime, they would be of another version later.
          loadModule('kesto/WidgetManager'),
          loadModule('kesto/controls/Popup'),
        ])
        const [loader, manager] = [Loader.getInstance(), Manager.getInstance()]
        const { stored, complete } = await loader.prepare(config)
        signal.throwIfAborted()
        linkMapTools(complete)
        topic.publish('builder/setAppConfig', complete)
        const derived = updatePool(manager.getAppConfig().getCleanConfig())
        return {
          loadModule,
          topic,
          loader,
          manager,
          storedConfig: new StoredConfig(stored, derived, config),
        }
      },
      (running) => {
        this.#running = running
        running.topic.subscribe('appConfigChanged', () => this.reportConfig())
        this.emit('configChanged', this.current)
        startChanges()
      },
    )
  }

  /** Reports the configuration, but not while changes are pending: the form would show old values. */
  private reportConfig(): void {
    if (!this.#pendingCount && this.#running) this.emit('configChanged', this.current)
  }

  /** Resolves once the application has subscribed to its topics. */
  private loadFrame(): Promise<Pick<RunningApplication, 'loadModule' | 'topic'>> {
    const host = window as Host
    const locale = new URLSearchParams(location.search).get('locale')
    const frame = make('iframe', '', { id: 'application', title: 'Application' })
    frame.src = `${applicationUrl}?mode=${this.mode}${locale ? `&locale=${encodeURIComponent(locale)}` : ''}`
    return new Promise((resolve) => {
      host.setConfigViewerTopic = host.setPreviewViewerTopic = (topic, module) =>
        resolve({ topic, loadModule: module as LoadModule })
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
