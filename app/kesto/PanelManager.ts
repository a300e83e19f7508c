import type CorvaneMap from 'corvane/map'
import { pauseTools } from 'corvane/map/takeClicks'
import { fadeIn, fadeOut, type RunningAnimation } from 'toolkit/fade'
import type Handle from 'toolkit/Handle'
import { listen } from 'toolkit/Handle'
import type { Texts } from 'toolkit/i18n'
import topic from 'toolkit/topic'
import type { ConfigElement, Position } from './AppConfig'
import type BaseWidget from './BaseWidget'
import type { WindowState } from './BaseWidget'
import BaseWidgetPanel, { type PanelOptions } from './BaseWidgetPanel'
import { loadClass, loadTexts } from './modules'
import { focusOpened, hideClosed } from './opener'
import overlays from './overlays'
import { keepInOrder, raise, restoreZIndex } from './positioning'
import reportMissing from './reportMissing'
import { setVerticalCenter } from './utils/dom'
import reapplyOptions from './utils/reapplyOptions'
import WidgetManager from './WidgetManager'

export interface PhonePosition extends Position {
  contentHeight?: number
  borderRadiusStyle?: Record<string, string | number>
}

/** A fade in progress. `finish` skips to its end. */
interface Transition {
  kind: 'open' | 'close'
  fade: RunningAnimation
  finish(): void
  done: Promise<void>
}

let instance: PanelManager | undefined

/** Creates and controls the page's panels. At most one of them is active. */
export default class PanelManager {
  panels: BaseWidgetPanel[] = []
  activePanel: BaseWidgetPanel | null = null
  widgetManager = WidgetManager.getInstance()
  map?: CorvaneMap
  #transitions = new Map<BaseWidgetPanel, Transition>()
  #pendingPanels = new Map<string, Promise<BaseWidgetPanel>>()
  /** Counts how often all panels were destroyed, so that panels requested before that are dropped. */
  #generation = 0
  #resizeHandle?: Handle

  static getInstance(): PanelManager {
    if (!instance) {
      instance = new PanelManager()
      ;(globalThis as { _panelManager?: PanelManager })._panelManager = instance
    }
    return instance
  }

  constructor() {
    this.widgetManager.panelManager = this
    listen(window, 'resize', () => this.onWindowResize())
    // `ConfigManager` handles the event after the listener above, and may then switch to or from the phone layout.
    topic.subscribe('appConfigChanged', (_config: unknown, reason: string) => {
      if (reason === 'layoutChange') this.onWindowResize()
    })
    topic.subscribe('/dnd/move/start', (mover: { node?: Element }) => this._onMoveStart(mover))
    topic.subscribe('widgetActived', (widget: BaseWidget) => this._onWidgetActived(widget))
  }

  setMap(map: CorvaneMap): void {
    this.map = map
    this.#resizeHandle?.remove()
    this.#resizeHandle = map.on('resize', () => this.onMapResize())
    overlays.setMap(map)
  }

  /** Opens the panel of a widget or group, and creates it the first time. */
  async showPanel(element: ConfigElement): Promise<BaseWidgetPanel> {
    const id = `${element.id}_panel`
    const existing = this.getPanelById(id)
    if (existing) {
      if (existing.state === 'closed' || this.isClosing(existing)) void this.openPanel(existing)
      return existing
    }
    // A second click while the panel is loading waits for the same panel.
    const pending = this.#pendingPanels.get(id)
    if (pending) return pending
    const generation = this.#generation
    const promise = this.createPanel(id, element)
      .catch((error) => {
        if (generation === this.#generation) reportFailure(element)
        throw error
      })
      .finally(() => {
        if (this.#pendingPanels.get(id) === promise) this.#pendingPanels.delete(id)
      })
    this.#pendingPanels.set(id, promise)
    return promise
  }

  private async createPanel(id: string, element: ConfigElement): Promise<BaseWidgetPanel> {
    const { uri = 'kesto/OnScreenWidgetPanel', position = {}, options } = element.panel ?? {}
    const generation = this.#generation
    const [PanelClass, nls] = await Promise.all([
      loadClass(uri, BaseWidgetPanel) as Promise<new (options: PanelOptions) => BaseWidgetPanel>,
      uri.startsWith('themes/') ? loadThemeTexts(uri) : {},
    ])
    if (generation !== this.#generation) throw new Error(`The panel "${id}" is no longer needed.`)
    let panel: BaseWidgetPanel
    try {
      const panelOptions = {
        label: element.label,
        config: element,
        uri,
        position,
        map: this.map,
        widgetManager: this.widgetManager,
        panelManager: this,
        id,
        gid: element.gid,
        nls,
        ...options,
        // Only the class may define the template, because anyone can write the options.
        templateString: undefined,
      }
      panel = new PanelClass(panelOptions)
      reapplyOptions(panel, panelOptions)
      console.info(`panel [${id}] created.`)
    } catch (error) {
      console.error(`create panel error: ${error}, panelId: ${id}`)
      throw error
    }
    // The layout already keeps its tools clear of a panel that is always on the screen.
    panel.own(overlays.registerCover(panel.domNode, isAlwaysOnScreen(panel) ? 'layout' : 'opened'))
    if (isAlwaysOnScreen(panel)) keepInOrder(panel.domNode, element, this.widgetManager.appConfig)
    panel.setPosition(position)
    setVerticalCenter(panel.domNode)
    void this.openPanel(panel)
    this.panels.push(panel)
    panel.own(listen(panel.domNode, 'click', () => this._onPanelClick(panel)))
    // Ignore clicks while the panel fades out: folding it would bring it back.
    const ignore = (event: Event) => this.isClosing(panel) && event.stopPropagation()
    panel.own(listen(panel.domNode, 'click', ignore, { capture: true }))
    return panel
  }

  private isClosing(panel: BaseWidgetPanel): boolean {
    return this.#transitions.get(panel)?.kind === 'close'
  }

  getPanelById(id: string): BaseWidgetPanel | undefined {
    return this.panels.find((panel) => panel.id === id)
  }

  private find(panel: BaseWidgetPanel | string): BaseWidgetPanel | undefined {
    return typeof panel === 'string' ? this.getPanelById(panel) : panel
  }

  /**
   * Opens a panel. The last request wins: a panel that is fading out comes back as if it had never been closed. Without
   * an animation, the panel is open when the call returns.
   */
  openPanel(panelOrId: BaseWidgetPanel | string): Promise<BaseWidgetPanel> {
    const panel = this.find(panelOrId)
    if (!panel) return Promise.reject(new Error(`There is no panel "${panelOrId}".`))
    if (!panel.started) attempt(`startup panel ${panel.id}`, () => panel.startup())
    // A startup that failed isn't repeated.
    panel.started = true

    const transition = this.#transitions.get(panel)
    if (transition?.kind === 'open') return transition.done.then(() => panel)
    if (transition) {
      transition.fade.cancel()
      this.#transitions.delete(panel)
      panel.domNode.style.opacity = ''
      this.claimPhoneArea(panel)
      panel.emit('opening', {})
      this._activePanel(panel)
      return Promise.resolve(panel)
    }
    if (panel.state !== 'closed') return Promise.resolve(panel)

    panel.setState('opened')
    this.claimPhoneArea(panel)
    panel.emit('opening', {})
    const done = this.startTransition(panel, 'open', () => {
      panel.domNode.style.display = ''
      panel.onOpen()
      panel.emit('open', {})
      this._activePanel(panel)
    })
    // Closed panels aren't notified when the page changes its size.
    attempt(`resize panel ${panel.id}`, () => panel.resize())
    focusOpened(panel.domNode, panel.containerNode)
    return done.then(() => panel)
  }

  /** On phones, a panel and anything else that opens below the map share one area, so each closes the other. */
  private claimPhoneArea(panel: BaseWidgetPanel): void {
    if (appInfo.isRunInMobile && !isAlwaysOnScreen(panel)) topic.publish('phoneAreaClaimed')
  }

  closePanelsOnPhone(): void {
    if (!appInfo.isRunInMobile) return
    for (const panel of this.panels) if (!isAlwaysOnScreen(panel)) void this.closePanel(panel)
  }

  closePanel(panelOrId: BaseWidgetPanel | string): Promise<void> {
    const panel = this.find(panelOrId)
    if (!panel || panel.state === 'closed') return Promise.resolve()
    const transition = this.#transitions.get(panel)
    if (transition?.kind === 'close') return transition.done
    // Finish opening the panel first, so that every `onClose` follows an `onOpen`.
    transition?.finish()
    const done = this.startTransition(panel, 'close', () => this.finishClosing(panel))
    // The panel's icon shows it as closed from now on, so a click on the icon opens it again.
    if (this.isClosing(panel)) panel.emit('closing', {})
    return done
  }

  private finishClosing(panel: BaseWidgetPanel): void {
    if (this.activePanel === panel) {
      this.activePanel = null
      attempt(`deactivate panel ${panel.id}`, () => panel.onDeActive())
    }
    panel.setState('closed')
    panel.onClose()
    hideClosed(panel.domNode)
    this.pauseCoveredTools()
    panel.emit('close', {})
  }

  /** Plays a panel's fade, and then calls `onEnd`. Without a fade, calls it at once. */
  private startTransition(
    panel: BaseWidgetPanel,
    kind: Transition['kind'],
    onEnd: () => void,
  ): Promise<void> {
    const fade = kind === 'open' ? startOpening(panel) : startClosing(panel)
    if (!fade) {
      onEnd()
      return Promise.resolve()
    }
    const finish = () => {
      if (this.#transitions.get(panel) !== transition) return
      this.#transitions.delete(panel)
      fade.cancel()
      panel.domNode.style.opacity = ''
      onEnd()
    }
    const transition: Transition = { kind, fade, finish, done: fade.finished.then(finish) }
    this.#transitions.set(panel, transition)
    return transition.done
  }

  playOpenPanelAnimation(panelOrId: BaseWidgetPanel | string): Promise<void> {
    const panel = this.find(panelOrId)
    return Promise.resolve(panel && startOpening(panel)?.finished).then(() => {})
  }

  playClosePanelAnimation(panelOrId: BaseWidgetPanel | string): Promise<void> {
    const panel = this.find(panelOrId)
    return Promise.resolve(panel && startClosing(panel)?.finished).then(() => {})
  }

  minimizePanel(panel: BaseWidgetPanel | string): void {
    this.setWindowState(panel, 'minimized', 'minimize', (found) => found.onMinimize())
  }

  maximizePanel(panel: BaseWidgetPanel | string): void {
    this.setWindowState(panel, 'maximized', 'maximize', (found) => found.onMaximize())
  }

  normalizePanel(panel: BaseWidgetPanel | string): void {
    this.setWindowState(panel, 'normal', 'noralize', (found) => found.onNormalize())
  }

  private setWindowState(
    panelOrId: BaseWidgetPanel | string,
    state: WindowState,
    step: string,
    hook: (panel: BaseWidgetPanel) => void,
  ): void {
    const panel = this.find(panelOrId)
    if (!panel) return
    if (panel.state === 'closed' || this.isClosing(panel)) void this.openPanel(panel)
    if (state !== 'minimized') this.claimPhoneArea(panel)
    panel.setWindowState(state)
    attempt(`${step} panel ${panel.id}`, () => hook(panel))
  }

  changeWindowStateTo(panel: BaseWidgetPanel | string, state: WindowState): void {
    if (state === 'normal') this.normalizePanel(panel)
    else if (state === 'minimized') this.minimizePanel(panel)
    else if (state === 'maximized') this.maximizePanel(panel)
    else console.error(`error state: ${state}`)
  }

  destroyPanel(panelOrId: BaseWidgetPanel | string): void {
    const panel = this.find(panelOrId)
    if (!panel || panel.destroyed) return
    if (this.activePanel === panel) this.activePanel = null
    const transition = this.#transitions.get(panel)
    transition?.finish()
    // Close the panel without a fade.
    if (panel.state !== 'closed') attempt(`close panel ${panel.id}`, () => this.finishClosing(panel))
    if (this.activePanel === panel) this.activePanel = null
    this.panels = this.panels.filter((other) => other !== panel)
    attempt(`destroy panel ${panel.id}`, () => panel.destroy())
  }

  destroyAllPanels(): void {
    this.#generation++
    this.#pendingPanels.clear()
    for (const panel of [...this.panels]) this.destroyPanel(panel)
  }

  closeOtherPanelsInTheSameGroup(panelOrId: BaseWidgetPanel | string): void {
    const panel = this.find(panelOrId)
    if (!panel) return
    for (const other of this.panels)
      if (other.gid === panel.gid && other.id !== panel.id) void this.closePanel(other)
  }

  closeAllPanelsInGroup(groupId: string): void {
    for (const panel of this.panels) if (panel.gid === groupId) void this.closePanel(panel)
  }

  onWindowResize(): void {
    for (const panel of this.panels) {
      if (panel.state !== 'closed' && panel.position.relativeTo !== 'map') panel.resize()
    }
    overlays.update()
    this.pauseCoveredTools()
  }

  onMapResize(): void {
    for (const panel of this.panels) {
      if (panel.state !== 'closed' && panel.position.relativeTo === 'map') panel.resize()
    }
    overlays.update()
  }

  _onPanelClick(panel: BaseWidgetPanel): void {
    // The click may have been on its close button.
    if (panel.state !== 'closed' && !this.isClosing(panel)) this._activePanel(panel)
  }

  _onMoveStart(mover: { node?: Element }): void {
    const panel = this.panels.find((entry) => entry.domNode === mover.node)
    if (panel) this._activePanel(panel)
  }

  /** Makes this the only active panel, and deactivates a widget outside it. */
  _activePanel(panel: BaseWidgetPanel): void {
    if (this.activePanel === panel) {
      if (panel.moveTopOnActive) raise(panel)
      return
    }
    if (this.activePanel?.state === 'active') deactivate(this.activePanel)
    const widget = this.widgetManager.activeWidget
    if (widget?.state === 'active' && widget.getPanel() !== panel) this.widgetManager.deactivateWidget()
    this.activePanel = panel
    if (panel.state === 'active') return
    panel.setState('active')
    if (panel.moveTopOnActive) raise(panel)
    this.pauseCoveredTools()
    panel.onActive()
  }

  /** On phones, panels cover each other. A tool in a covered panel no longer gets the map's clicks. */
  private pauseCoveredTools(): void {
    const { map } = this
    if (map) for (const panel of this.panels) pauseTools(map, panel.containerNode, isCovered(panel.domNode))
  }

  _onWidgetActived(widget: BaseWidget): void {
    const panel = this.activePanel
    if (panel?.state !== 'active' || widget.getPanel() === panel) return
    deactivate(panel)
    this.activePanel = null
  }

  /** On phones, a panel takes up the lower half of the page, or the trailing half in landscape. */
  getPositionOnMobile(
    panelOrId: Pick<BaseWidgetPanel, 'windowState' | 'titleHeight'> | string,
  ): PhonePosition {
    const panel = typeof panelOrId === 'string' ? this.getPanelById(panelOrId) : panelOrId
    const layout = document.getElementById(kestoConfig.layoutId)
    if (!panel || !layout) return {}
    panel.titleHeight ??= 35
    return phonePosition(panel.windowState, panel.titleHeight, layout.offsetWidth, layout.offsetHeight)
  }
}

/** Whether the panel shows a group that is always on the screen. */
function isAlwaysOnScreen({ config }: BaseWidgetPanel): boolean {
  return !!config.isOnScreen && !!config.widgets
}

function isCovered(panel: HTMLElement): boolean {
  if (!appInfo.isRunInMobile || !panel.offsetWidth) return false
  const { left, top, right, bottom } = panel.getBoundingClientRect()
  const coveringPanel = document
    .elementFromPoint((left + right) / 2, (top + bottom) / 2)
    ?.closest('.kesto-panel')
  if (!coveringPanel || coveringPanel.contains(panel) || panel.contains(coveringPanel)) return false
  const coveringBox = coveringPanel.getBoundingClientRect()
  return (
    coveringBox.left <= left &&
    coveringBox.top <= top &&
    coveringBox.right >= right &&
    coveringBox.bottom >= bottom
  )
}

export function phonePosition(
  state: WindowState,
  titleHeight: number,
  width: number,
  height: number,
): PhonePosition {
  const isPortrait = height > width
  const halfHeight = height / 2
  const fullPage = { left: 0, right: 0, top: 0, bottom: 0, width: 'auto', height: 'auto' }
  if (state === 'maximized')
    return { ...fullPage, contentHeight: height - titleHeight, borderRadiusStyle: corners() }
  const rounded = isPortrait
    ? corners('TopLeft', 'TopRight')
    : isRTL
      ? corners('TopRight', 'BottomRight')
      : corners('TopLeft', 'BottomLeft')
  const side = isPortrait ? {} : { left: width - width / 2, width: width / 2 }
  if (state === 'minimized') {
    const bar = { ...fullPage, ...side, top: 'auto', height: titleHeight }
    return { ...bar, contentHeight: isPortrait ? 0 : height, borderRadiusStyle: rounded }
  }
  const top = isPortrait ? halfHeight : 0
  return {
    ...fullPage,
    ...side,
    top,
    contentHeight: height - halfHeight - titleHeight,
    borderRadiusStyle: rounded,
  }
}

/** The CSS that rounds the given corners and makes the others square. */
export function corners(...round: string[]): Record<string, string | number> {
  const all = ['TopLeft', 'TopRight', 'BottomLeft', 'BottomRight']
  return Object.fromEntries(
    all.map((corner) => [`border${corner}Radius`, round.includes(corner) ? '4px' : 0]),
  )
}

function deactivate(panel: BaseWidgetPanel): void {
  panel.setState('opened')
  restoreZIndex(panel)
  attempt(`deactivate panel ${panel.id}`, () => panel.onDeActive())
}

function startOpening(panel: BaseWidgetPanel): RunningAnimation | undefined {
  if (panel.openAnimation !== 'fadeIn' || !panel.animationDuration) return
  panel.domNode.style.opacity = '0'
  panel.domNode.style.display = ''
  return fadeIn(panel.domNode, panel.animationDuration)
}

function startClosing(panel: BaseWidgetPanel): RunningAnimation | undefined {
  if (panel.closeAnimation !== 'fadeOut' || !panel.animationDuration) return
  return fadeOut(panel.domNode, panel.animationDuration)
}

function reportFailure(element: ConfigElement): void {
  const { id, label = id } = element
  reportMissing(kestoNls.panel.failure.replace('${label}', label), element)
}

function loadThemeTexts(uri: string): Promise<Texts> {
  const [themes, name] = uri.split('/')
  // The theme's panels can open without texts.
  return loadTexts(`${themes}/${name}/nls/strings`).catch((error) => {
    console.warn(`The theme "${name}" has no texts.`, error)
    return {}
  })
}

/** Logs the error if one panel or widget fails, so that the others keep working. */
export function attempt(step: string, action: () => void): void {
  try {
    action()
  } catch (error) {
    console.error(`fail to ${step}. ${(error as Error).stack}`)
  }
}
