import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import type Graphic from './graphic'
import type { Content } from './InfoTemplate'
import InfoWindowBase, { type WindowContent } from './InfoWindowBase'
import type CorvaneMap from './map'
import Highlight from './map/Highlight'

/** Features, and promises of more features. */
export type FeatureList = (Graphic | Promise<Graphic[] | null | undefined>)[]

/** Base class of pop-ups that page through features: the list, the selected feature, and its highlight on the map. */
export default abstract class PopupBase extends InfoWindowBase {
  override readonly declaredClass: string = 'corvane.PopupBase'
  features: Graphic[] | null = null
  /** The responses that are still expected, or null if there are none. */
  deferreds: Promise<unknown>[] | null = null
  /** The error messages of failed responses. */
  failures: string[] = []
  /** Repeats all requests, if their sender supports that. */
  tryAgain: (() => void) | null = null
  selectedIndex = -1
  /** Whether the selected feature is highlighted on the map. */
  highlight = true

  onSetFeatures = this.hook('set-features')
  onClearFeatures = this.hook('clear-features')
  onSelectionChange = () => this.emit('selection-change', { target: this })
  /** One of the expected responses has arrived or failed. */
  onDfdComplete = this.hook('dfd-complete')

  /** Lists what failed, with a button to try again. Subclasses add it to their template. */
  protected failureNote = make('div', 'corvanePopupFailures', { role: 'status', hidden: true })
  #highlight: Highlight | null = null

  get count(): number {
    return this.features?.length ?? 0
  }

  /** Replaces the features. Promises add theirs as they arrive. */
  setFeatures(list: FeatureList): void {
    const pending = list.filter((entry) => entry instanceof Promise)
    this.features = list.filter((entry): entry is Graphic => !(entry instanceof Promise))
    this.deferreds = pending.length ? pending : null
    this.selectedIndex = -1
    this.tryAgain = null
    this.#showFailures([])
    this.onSetFeatures()
    if (this.count) this.select(0)
    else this.updateHighlight(this.map, undefined)
    for (const response of pending) {
      const addFeatures = (features?: Graphic[] | null) => this.#handleResponse(response, features ?? [])
      response.then(addFeatures, (error) => {
        console.error('Features for the pop-up could not be read.', error)
        if (this.deferreds?.includes(response))
          this.#showFailures([...this.failures, (error as Error).message])
        addFeatures()
      })
    }
  }

  clearFeatures(): void {
    this.features = null
    this.deferreds = null
    const wasSelected = this.selectedIndex >= 0
    this.selectedIndex = -1
    // The next content may not be a feature, and must not appear with this one's highlight.
    this.updateHighlight(this.map, undefined)
    this.hideHighlight()
    this.onClearFeatures()
    if (wasSelected) this.onSelectionChange()
  }

  select(index: number): void {
    if (index < 0 || index >= this.count || index === this.selectedIndex) return
    this.selectedIndex = index
    this.onSelectionChange()
  }

  getSelectedFeature(): Graphic | undefined {
    return this.features?.[this.selectedIndex]
  }

  /** Shows a title or content of the selected feature. If it arrives late, the feature must still be selected. */
  protected async showWhenReady(set: (value: WindowContent) => void, value: Content): Promise<void> {
    if (!(value instanceof Promise)) {
      set(value)
      return
    }
    const feature = this.getSelectedFeature()
    set('')
    const loaded = await value.catch((error: Error) => escapeHTML(error.message))
    if (this.getSelectedFeature() === feature) set(loaded)
  }

  #showFailures(failures: string[]): void {
    this.failures = [...new Set(failures)]
    this.failureNote.hidden = !failures.length
    const retryButton = make('button', 'tryAgain', { type: 'button', textContent: loadingTexts.tryAgain })
    retryButton.onclick = () => this.tryAgain?.()
    this.failureNote.replaceChildren(
      ...this.failures.map((textContent) => make('p', '', { textContent })),
      ...(failures.length ? [retryButton] : []),
    )
  }

  #handleResponse(response: Promise<unknown>, found: Graphic[]): void {
    // Ignore responses to earlier requests.
    if (!this.deferreds?.includes(response)) return
    const remaining = this.deferreds.filter((other) => other !== response)
    this.deferreds = remaining.length ? remaining : null
    this.features = [...(this.features ?? []), ...found]
    if (this.selectedIndex < 0 && this.count) this.select(0)
    this.onDfdComplete()
  }

  // The highlight on the map

  enableHighlight(map: CorvaneMap): void {
    this.#highlight ??= new Highlight(map)
  }

  disableHighlight(_map?: CorvaneMap): void {
    this.#highlight?.remove()
    this.#highlight = null
  }

  /** Moves the highlight to a feature. It isn't visible before `showHighlight`. */
  updateHighlight(_map: CorvaneMap | null, feature: Graphic | undefined): void {
    this.#highlight?.moveTo(feature)
  }

  showHighlight(): void {
    this.#highlight?.setVisible(true)
  }

  hideHighlight(): void {
    this.#highlight?.setVisible(false)
  }

  // For subclasses that can fill the map

  get _maximized(): boolean {
    return false
  }

  maximize(): void {}

  restore(): void {}

  cleanup(): void {
    this.features = null
    this.deferreds = null
    this.selectedIndex = -1
    this.disableHighlight()
  }

  override destroy(): void {
    this.cleanup()
    super.destroy()
  }
}
