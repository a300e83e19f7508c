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

/** What the application runs on, and this page asks for by id. */
interface Modules {
  'kesto/ConfigLoader': typeof ConfigLoader
  'kesto/ConfigManager': typeof ConfigManager
  'kesto/WidgetManager': typeof WidgetManager
  'kesto/controls/Popup': typeof Popup
}
type Load = <Id extends keyof Modules>(id: Id) => Promise<Modules[Id]>

/** The application in its frame, once it has got its configuration. */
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

/** Topics that leave the configuration as it is. */
const passing = ['syncExtent', 'actionTriggered']

/** The application that is built: it is told of each change, and says what there is to be stored. */
export default class FramedApplication extends Control<{ shown: LiveAppConfig }> {
  mode: Mode = 'config'
  /** How much was changed since the configuration was opened, and how much of that is also elsewhere. */
  changes = 0
  #saved = 0
  /** What was asked for and isn't done yet. */
  #waiting = 0
  #last: Promise<unknown> = Promise.resolve()
  /** Resolves when something else is opened. */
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

  /** Whether something in the application, such as a drawing, goes when it is started anew. */
  private get isWorkedIn(): boolean {
    const { contentWindow } = this.#frame
    return !!contentWindow && !contentWindow.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  }

  /** Whether what was changed may go, now that something else is opened. */
  mayGo(): boolean {
    const isAsked = this.hasChanges || this.isWorkedIn
    return !isAsked || confirm('Your changes haven’t been saved. Open another application anyway?')
  }

  /** Whether the application may be started anew with all its settings. */
  mayRestart(): boolean {
    return !this.isWorkedIn || confirm('Your work on the map hasn’t been saved. Continue anyway?')
  }

  /** The application's own window, for what is shown there. */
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

  /** A module as the application's page has it. */
  module: Load = (id) => this.running.module(id)

  /** Changes a part of the application that is shown. */
  async change(make: () => unknown): Promise<void> {
    void this.running
    await this.queue(make)
  }

  /**
   * Changes are made one after the other, each to what is there by then. They wait for the application that is on its
   * way, and go with it once something else is opened.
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

  /** Resolves once all is done that was asked for so far. */
  async settled(): Promise<void> {
    if (this.isRunning) await this.#last
  }

  publish(name: string, data: unknown): Promise<void> {
    return this.queue(() => this.send(name, data))
  }

  /** From within a change. */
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

  /** An element as it is now, wherever a theme has put it. Another may have got the id of one that went. */
  find<Element extends ConfigElement>({ id, uri }: Element): Element | undefined {
    const element = this.current.getConfigElementById(id) as Element | undefined
    return element?.uri === uri ? element : undefined
  }

  /** The configuration as the application has it now, with all changes; also a narrow frame has a desktop's places. */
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

  /** What is stored of it. */
  get stored(): AppConfig {
    return this.running.stored.save(renew(this.current.getCleanConfig()))
  }

  /** What is there now is also elsewhere, or what was there after so many changes. */
  noteSaved(upTo = this.changes): void {
    this.#saved = Math.max(this.#saved, upTo)
  }

  /** Fails for what is no configuration; what is shown goes on. */
  check(config: AppConfig): void {
    const reason = this.#running?.loader.checkConfig(config)
    if (reason) throw new Error(reason)
  }

  /** Starts the application anew, in one of its builder modes; it says what fails, and offers another try. */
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
          // An update meanwhile would bring those of another version later.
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

  /** What is still to be changed isn't shown as it was. */
  private show(): void {
    if (!this.#waiting && this.#running) this.emit('shown', this.current)
  }

  /** Resolves once the application listens. */
  private start(): Promise<Pick<Running, 'module' | 'topic'>> {
    const host = window as Host
    const locale = new URLSearchParams(location.search).get('locale')
    const frame = make('iframe', '', { id: 'application', title: 'Application' })
    frame.src = `${application}?mode=${this.mode}${locale ? `&locale=${encodeURIComponent(locale)}` : ''}`
    return new Promise((resolve) => {
      host.setConfigViewerTopic = host.setPreviewViewerTopic = (topic, module) =>
        resolve({ topic, module: module as Load })
      // The former one was asked about already, and its page would ask once more.
      this.#frame.remove()
      this.domNode.prepend(frame)
      this.#frame = frame
      // The application looks here to know that it runs in the builder.
      host.configWindow = this.mode === 'config' ? frame.contentWindow : undefined
      host.previewWindow = this.mode === 'preview' ? frame.contentWindow : undefined
    })
  }

  /** Gives the application a configuration that was made of the current one. */
  async replace(config: AppConfig): Promise<void> {
    const complete = await this.withManifests(config)
    const mapOptions = structuredClone(config.map.mapOptions)
    this.send('setAppConfig', complete)
    // The map stays as it is, and so do the settings that it begins with.
    if (mapOptions) this.send('mapOptionsChanged', mapOptions)
  }

  /** The application reads no manifests for what it is sent. */
  withManifests<Config extends AppConfig>(config: Config): Promise<Config> {
    const { loader } = this.running
    loader.addNeedValues(config)
    // A change that knew too little of its widgets would do harm.
    return loader.loadWidgetsManifest(config, 60_000) as Promise<Config>
  }
}
