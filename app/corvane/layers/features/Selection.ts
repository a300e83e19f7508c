import isSameShape from '../../geometry/isSameShape'
import { fromJson } from '../../geometry/jsonUtils'
import Graphic, { type GraphicJSON } from '../../graphic'
import type MapSymbol from '../../symbols/MapSymbol'
import type FeatureLayer from '../FeatureLayer'
import type KnownFeatures from './KnownFeatures'

/** How newly selected features are combined with the current selection. */
export const methods = { new: 3, add: 4, subtract: 5 }

/** The selected features of a layer, in the order in which they were selected. */
export default class Selection {
  symbol: MapSymbol | null = null
  /** The selected graphics, each with the state that the service has, so that unsaved changes can be reverted. */
  #saved = new Map<Graphic, GraphicJSON>()
  #last = 0

  constructor(
    private layer: FeatureLayer,
    private known: KnownFeatures,
  ) {}

  has(graphic: Graphic): boolean {
    return this.#saved.has(graphic)
  }

  list(): Graphic[] {
    return [...this.#saved.keys()]
  }

  symbolOf(graphic: Graphic): MapSymbol | null {
    return this.symbol && this.has(graphic) ? this.symbol : null
  }

  setSymbol(symbol: MapSymbol | null): void {
    this.symbol = symbol
    redraw(this.list())
  }

  /**
   * Starts a change. The returned function applies it to the features that were found, unless a later new selection has
   * started by then.
   */
  begin(method: number): (found: Graphic[]) => Graphic[] {
    const turn = method === methods.new ? ++this.#last : this.#last
    return (found) => {
      const own = found.map((feature) => this.#ownOf(feature))
      if (turn !== this.#last) return own
      if (method === methods.subtract) {
        this.#drop(own)
        return own
      }
      if (method === methods.new) {
        const chosen = new Set(own)
        this.#drop(this.list().filter((graphic) => !chosen.has(graphic)))
      }
      for (const graphic of own) {
        if (!this.isChanged(graphic)) this.remember(graphic)
        this.layer.add(graphic)
      }
      redraw(own)
      return own
    }
  }

  clear(): void {
    this.keep()
    this.#drop(this.list())
  }

  /** Keeps the selection as it is, even if earlier queries still return features. */
  keep(): void {
    this.#last++
  }

  /** Stores the state that a graphic has on the service: its current one, unless another is given. */
  remember(
    graphic: Graphic,
    { geometry, attributes }: Pick<Graphic, 'geometry' | 'attributes'> = graphic,
  ): void {
    this.#saved.set(graphic, structuredClone({ geometry: geometry?.toJson(), attributes }))
  }

  /** A copy of the graphic as the service has it. Null if it isn't selected. */
  savedOf(graphic: Graphic): Graphic | null {
    const saved = this.#saved.get(graphic)
    return saved ? new Graphic(structuredClone(saved)) : null
  }

  /** Whether the graphic has unsaved changes. */
  isChanged(graphic: Graphic): boolean {
    const saved = this.savedOf(graphic)
    if (!saved) return false
    return (
      !isSameShape(graphic.geometry, saved.geometry) || changedValues(this.layer, saved, graphic).length > 0
    )
  }

  forget(graphic: Graphic): void {
    this.#saved.delete(graphic)
  }

  /** Reverts unsaved changes. Returns false if the saved state isn't known. */
  restore(graphic: Graphic): boolean {
    const saved = this.#saved.get(graphic)
    if (!saved) return false
    graphic.setAttributes({ ...saved.attributes })
    graphic.setGeometry(saved.geometry ? fromJson(structuredClone(saved.geometry)) : null)
    return true
  }

  #drop(graphics: Graphic[]): void {
    const gone = graphics.filter((graphic) => this.#saved.delete(graphic))
    if (!gone.length) return
    redraw(gone)
    this.layer._leaveOut(gone)
  }

  /** Returns the graphic that the layer already has for a feature, updated with what the service returned. */
  #ownOf(feature: Graphic): Graphic {
    if (!this.layer.isServed) return feature
    const own = this.known.get(this.known.idOf(feature))
    if (!own) {
      this.known.set(feature)
      return feature
    }
    // Keep the changes that the user is making.
    if (this.isChanged(own)) return own
    own.setAttributes({ ...own.attributes, ...feature.attributes })
    if (feature.geometry) own.setGeometry(feature.geometry)
    return own
  }
}

function redraw(graphics: Graphic[]): void {
  for (const graphic of graphics) graphic.setSymbol(graphic.symbol)
}

/** The fields in which two states of a feature differ, except those that only the service sets. */
export function changedValues(layer: FeatureLayer, before: Graphic, after: Graphic): string[] {
  return Object.keys(after.attributes).filter(
    (name) => after.attributes[name] !== before.attributes[name] && layer.getField(name)?.editable !== false,
  )
}
