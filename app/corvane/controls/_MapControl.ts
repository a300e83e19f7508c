import type { ControlParts } from 'toolkit/Control'
import type { ArgumentsOf } from 'toolkit/Evented'
import type CorvaneMap from '../map'
import _EventedWidget from './_EventedWidget'

export interface MapControlOptions {
  map?: CorvaneMap | null
  /** The style class of the root element. */
  theme?: string
  visible?: boolean
}

/** Base class of small controls on a map. They wait until the map has loaded, and then fire "load". */
export default abstract class _MapControl<
  Events extends { load: object } = { load: object },
> extends _EventedWidget<Events> {
  map: CorvaneMap | null
  loaded = false
  #theme: string
  #visible: boolean

  constructor(
    parts: ControlParts,
    { map = null, theme = '', visible = true }: MapControlOptions,
    node?: HTMLElement | string | null,
  ) {
    super(parts, node)
    this.map = map
    this.#theme = theme
    this.#visible = visible
    if (theme) this.domNode.classList.add(theme)
    this.#showOrHide()
  }

  get theme(): string {
    return this.#theme
  }

  set theme(theme: string) {
    if (this.#theme) this.domNode.classList.remove(this.#theme)
    if (theme) this.domNode.classList.add(theme)
    this.#theme = theme
  }

  get visible(): boolean {
    return this.#visible
  }

  set visible(visible: boolean) {
    this.#visible = visible
    this.#showOrHide()
  }

  show(): void {
    this.visible = true
  }

  hide(): void {
    this.visible = false
  }

  override startup(): void {
    super.startup()
    const { map } = this
    if (!map) {
      console.error(`${this.declaredClass.split('.').at(-1)}::map required`)
      this.destroy()
    } else if (map.loaded) this.initialize()
    else this.own(map.once('load', () => this.initialize()))
  }

  /** Runs once, when the map has loaded. */
  protected mapLoaded(_map: CorvaneMap): void {}

  /** Runs when the map has loaded. To wait for more, override this, and call `super.initialize()` later. */
  protected initialize(): void {
    this.mapLoaded(this.map!)
    this.loaded = true
    this.emit('load', ...([{}] as ArgumentsOf<Events['load']>))
  }

  #showOrHide(): void {
    this.domNode.style.display = this.#visible ? 'block' : 'none'
  }
}
