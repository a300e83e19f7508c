import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import type Graphic from './graphic'
import type { Content } from './InfoTemplate'
import InfoWindowBase, { type Placeable } from './InfoWindowBase'
import type CorvaneMap from './map'
import Highlight from './map/Highlight'

/** Features, and answers still on their way that will bring some. */
export type FeatureList = (Graphic | Promise<Graphic[] | null | undefined>)[]

/** Base of the pop-up windows that page through features: the list, the one selected, and its mark on the map. */
export default abstract class PopupBase extends InfoWindowBase {
  override readonly declaredClass: string = 'corvane.PopupBase'
  features: Graphic[] | null = null
  /** The answers still awaited, none when all are there. */
  deferreds: Promise<unknown>[] | null = null
  /** What the answers that failed say. */
  failures: string[] = []
  /** Asks all of it once more, where whoever asked offers that. */
  tryAgain: (() => void) | null = null
  selectedIndex = -1
  /** Whether the selected feature is marked on the map. */
  highlight = true

  onSetFeatures = this.hook('set-features')
  onClearFeatures = this.hook('clear-features')
  onSelectionChange = () => this.emit('selection-change', { target: this })
  /** One of the awaited answers has come. */
  onDfdComplete = this.hook('dfd-complete')

  /** Where a subclass shows what didn't answer, with a way to ask again. */
  protected failureNote = make('div', 'corvanePopupFailures', { role: 'status', hidden: true })
  #highlight: Highlight | null = null

  get count(): number {
    return this.features?.length ?? 0
  }

  /** Takes features, or answers that will bring them, in place of those it has. */
  setFeatures(list: FeatureList): void {
    const awaited = list.filter((entry) => entry instanceof Promise)
    this.features = list.filter((entry): entry is Graphic => !(entry instanceof Promise))
    this.deferreds = awaited.length ? awaited : null
    this.selectedIndex = -1
    this.tryAgain = null
    this.#tellFailures([])
    this.onSetFeatures()
    if (this.count) this.select(0)
    else this.updateHighlight(this.map, undefined)
    for (const answer of awaited) {
      const take = (found?: Graphic[] | null) => this.#answered(answer, found ?? [])
      answer.then(take, (error) => {
        console.error('Features for the pop-up could not be read.', error)
        if (this.deferreds?.includes(answer)) this.#tellFailures([...this.failures, (error as Error).message])
        take()
      })
    }
  }

  clearFeatures(): void {
    this.features = null
    this.deferreds = null
    const wasSelected = this.selectedIndex >= 0
    this.selectedIndex = -1
    // What is shown next may be no feature, and would come with the mark of this one.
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

  /** Shows a title or content of the selected feature; what takes time to make, only if it is still selected then. */
  protected async showOfFeature(set: (value: Placeable) => void, value: Content): Promise<void> {
    if (!(value instanceof Promise)) {
      set(value)
      return
    }
    const feature = this.getSelectedFeature()
    set('')
    const made = await value.catch((error: Error) => escapeHTML(error.message))
    if (this.getSelectedFeature() === feature) set(made)
  }

  #tellFailures(failures: string[]): void {
    this.failures = [...new Set(failures)]
    this.failureNote.hidden = !failures.length
    const again = make('button', 'tryAgain', { type: 'button', textContent: loadingTexts.tryAgain })
    again.onclick = () => this.tryAgain?.()
    this.failureNote.replaceChildren(
      ...this.failures.map((textContent) => make('p', '', { textContent })),
      ...(failures.length ? [again] : []),
    )
  }

  #answered(answer: Promise<unknown>, found: Graphic[]): void {
    // An answer to an earlier question changes nothing any more.
    if (!this.deferreds?.includes(answer)) return
    const left = this.deferreds.filter((other) => other !== answer)
    this.deferreds = left.length ? left : null
    this.features = [...(this.features ?? []), ...found]
    if (this.selectedIndex < 0 && this.count) this.select(0)
    this.onDfdComplete()
  }

  // The mark on the map

  enableHighlight(map: CorvaneMap): void {
    this.#highlight ??= new Highlight(map)
  }

  disableHighlight(_map?: CorvaneMap): void {
    this.#highlight?.remove()
    this.#highlight = null
  }

  /** Puts the mark on a feature; it can be seen after `showHighlight`. */
  updateHighlight(_map: CorvaneMap | null, feature: Graphic | undefined): void {
    this.#highlight?.moveTo(feature)
  }

  showHighlight(): void {
    this.#highlight?.setVisible(true)
  }

  hideHighlight(): void {
    this.#highlight?.setVisible(false)
  }

  // A subclass that can fill the map overrides these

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
