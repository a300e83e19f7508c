import '../css/HomeButton.css'
import type Extent from '../geometry/Extent'
import type CorvaneMap from '../map'
import { markAsHandled } from '../map/Navigator'
import jsapi from '../nls/jsapi'
import _MapControl, { type MapControlOptions } from './_MapControl'

export interface HomeButtonOptions extends MapControlOptions {
  /** Where the map returns to. By default, the extent when the map and the button are ready. */
  extent?: Extent | null
  /** Whether to show the whole extent, rather than the level nearest to it. */
  fit?: boolean
}

export interface HomeEvent {
  extent: Extent | null
  error?: Error
}

const template = `
<div role="presentation">
  <div class="homeContainer">
    <button type="button" class="home" title="\${title}" data-attach-point="button"><span class="toolkit-only-said">\${button}</span></button>
  </div>
</div>`

/** Returns the map to its home extent. */
export default class HomeButton extends _MapControl<{ load: object; home: HomeEvent }> {
  override readonly declaredClass = 'corvane.controls.HomeButton'
  extent: Extent | null
  fit: boolean
  #button = this.attached('button')

  constructor(options: HomeButtonOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts: jsapi.widgets.homeButton.home }, { theme: 'HomeButton', ...options }, node)
    this.extent = options.extent ?? null
    this.fit = options.fit ?? false
    this.listen(this.#button, 'click', () => void this.home())
  }

  protected override mapLoaded(map: CorvaneMap): void {
    this.extent ??= map.extent
  }

  /** Resolves when the map has arrived. "home" also fires then, or if the move fails. */
  home(): Promise<HomeEvent> {
    return markAsHandled(this.#goHome())
  }

  async #goHome(): Promise<HomeEvent> {
    const { map, extent } = this
    this.#button.classList.add('loading')
    try {
      if (!extent) throw new Error('HomeButton::home extent is undefined')
      // While the map is moving away, `extent` is still the one before the move.
      if (map!.extent !== extent || !map!.isAt(extent, this.fit, true))
        await map!.setExtent(extent, this.fit, true)
    } catch (reason) {
      const error = (reason as Error | undefined) ?? new Error('HomeButton::Error setting map extent')
      this.#finish({ extent, error })
      throw error
    }
    return this.#finish({ extent })
  }

  #finish(event: HomeEvent): HomeEvent {
    this.#button.classList.remove('loading')
    this.emit('home', event)
    return event
  }
}
