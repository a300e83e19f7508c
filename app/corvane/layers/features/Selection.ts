import isSameShape from '../../geometry/isSameShape'
import { fromJson } from '../../geometry/jsonUtils'
import Graphic, { type GraphicJSON } from '../../graphic'
import type MapSymbol from '../../symbols/MapSymbol'
import type FeatureLayer from '../FeatureLayer'
import type FeatureCache from './FeatureCache'

/** How newly selected features are combined with the current selection. */
export const methods = { new: 3, add: 4, subtract: 5 }

/** The selected features of a layer, in the order in which they were selected. */
export default class Selection {
  symbol: MapSymbol | null = null
  /** The selected graphics, each with the state that the service has, so that unsaved changes can be reverted. */
  #saved = new Map<Graphic, GraphicJSON>()
  /** Identifies the latest selection, so that a tool can check whether another one has replaced its own. */
  latestChangeId = 0

  constructor(
    private layer: FeatureLayer,
    private cache: FeatureCache,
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
  startChange(method: number): (found: Graphic[]) => Graphic[] {
    const changeId = method === methods.new ? ++this.latestChangeId : this.latestChangeId
    return (found) => {
      const graphics = found.map((feature) => this.#findGraphic(feature))
      if (changeId !== this.latestChangeId) return graphics
      if (method === methods.subtract) {
        this.#deselect(graphics)
        return graphics
      }
      if (method === methods.new) {
        const selected = new Set(graphics)
        this.#deselect(this.list().filter((graphic) => !selected.has(graphic)))
      }
      for (const graphic of graphics) {
        if (!this.isChanged(graphic)) this.setSaved(graphic)
        this.layer.add(graphic)
      }
      redraw(graphics)
      return graphics
    }
  }

  clear(): void {
    this.ignorePendingChanges()
    this.#deselect(this.list())
  }

  /** Keeps the selection as it is, even if earlier queries still return features. */
  ignorePendingChanges(): void {
    this.latestChangeId++
  }

  /** Stores the state that a graphic has on the service: its current one, unless another is given. */
  setSaved(
    graphic: Graphic,
    { geometry, attributes }: Pick<Graphic, 'geometry' | 'attributes'> = graphic,
  ): void {
    this.#saved.set(graphic, structuredClone({ geometry: geometry?.toJson(), attributes }))
  }

  /** A copy of the graphic as the service has it. Null if it isn't selected. */
  getSaved(graphic: Graphic): Graphic | null {
    const saved = this.#saved.get(graphic)
    return saved ? new Graphic(structuredClone(saved)) : null
  }

  /** Whether the graphic has unsaved changes. */
  isChanged(graphic: Graphic): boolean {
    const saved = this.getSaved(graphic)
    if (!saved) return false
    return (
      !isSameShape(graphic.geometry, saved.geometry) ||
      getChangedFields(this.layer, saved, graphic).length > 0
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

  #deselect(graphics: Graphic[]): void {
    const deselected = graphics.filter((graphic) => this.#saved.delete(graphic))
    if (!deselected.length) return
    redraw(deselected)
    this.layer._removeDeselected(deselected)
  }

  /** Returns the graphic that the layer already has for a feature, updated with what the service returned. */
  #findGraphic(feature: Graphic): Graphic {
    if (!this.layer.hasService) return feature
    const existing = this.cache.get(this.cache.idOf(feature))
    if (!existing) {
      this.cache.set(feature)
      return feature
    }
    // Keep the changes that the user is making.
    if (this.isChanged(existing)) return existing
    existing.setAttributes({ ...existing.attributes, ...feature.attributes })
    if (feature.geometry) existing.setGeometry(feature.geometry)
    return existing
  }
}

function redraw(graphics: Graphic[]): void {
  for (const graphic of graphics) graphic.setSymbol(graphic.symbol)
}

/** The fields in which two states of a feature differ, except those that only the service sets. */
export function getChangedFields(layer: FeatureLayer, before: Graphic, after: Graphic): string[] {
  return Object.keys(after.attributes).filter(
    (name) => after.attributes[name] !== before.attributes[name] && layer.getField(name)?.editable !== false,
  )
}
