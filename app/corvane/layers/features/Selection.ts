import isSameShape from '../../geometry/isSameShape'
import { fromJson } from '../../geometry/jsonUtils'
import Graphic, { type GraphicJSON } from '../../graphic'
import type MapSymbol from '../../symbols/MapSymbol'
import type FeatureLayer from '../FeatureLayer'
import type KnownFeatures from './KnownFeatures'

/** What a selection does with the one that there was. */
export const methods = { new: 3, add: 4, subtract: 5 }

/** The selected features of a layer, in the order in which they were selected. */
export default class Selection {
  symbol: MapSymbol | null = null
  /** With what the service has of each, so that a change that isn't saved can be taken back. */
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
   * Begins a change. The function that it gives takes what was found; when a later new selection has begun by
   * then, the selection stays as it is.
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

  /** What was asked for before changes nothing any more. */
  keep(): void {
    this.#last++
  }

  /** The service has the graphic like this now: as it is, unless another state is given. */
  remember(
    graphic: Graphic,
    { geometry, attributes }: Pick<Graphic, 'geometry' | 'attributes'> = graphic,
  ): void {
    this.#saved.set(graphic, structuredClone({ geometry: geometry?.toJson(), attributes }))
  }

  /** A copy of the graphic as the service has it; none for one that isn't selected. */
  savedOf(graphic: Graphic): Graphic | null {
    const saved = this.#saved.get(graphic)
    return saved ? new Graphic(structuredClone(saved)) : null
  }

  /** Whether it was changed here since it was read or saved. */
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

  /** Takes back what wasn't saved; false when it isn't known what was there. */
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

  /** What a service answers is put into the graphic that the layer has for the feature already. */
  #ownOf(feature: Graphic): Graphic {
    if (!this.layer.isServed) return feature
    const own = this.known.get(this.known.idOf(feature))
    if (!own) {
      this.known.set(feature)
      return feature
    }
    // What somebody is changing doesn't jump back.
    if (this.isChanged(own)) return own
    own.setAttributes({ ...own.attributes, ...feature.attributes })
    if (feature.geometry) own.setGeometry(feature.geometry)
    return own
  }
}

function redraw(graphics: Graphic[]): void {
  for (const graphic of graphics) graphic.setSymbol(graphic.symbol)
}

/** The fields in which two states of a feature differ, but for those that the service fills in by itself. */
export function changedValues(layer: FeatureLayer, before: Graphic, after: Graphic): string[] {
  return Object.keys(after.attributes).filter(
    (name) => after.attributes[name] !== before.attributes[name] && layer.getField(name)?.editable !== false,
  )
}
