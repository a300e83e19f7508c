import { fromJson } from '../../geometry/jsonUtils'
import type Graphic from '../../graphic'
import type { GraphicJSON } from '../../graphic'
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
        this.remember(graphic)
        this.layer.add(graphic)
      }
      redraw(own)
      return own
    }
  }

  clear(): void {
    this.#last++
    this.#drop(this.list())
  }

  /** The graphic is as the service has it now. */
  remember(graphic: Graphic): void {
    const { geometry, attributes } = graphic
    this.#saved.set(graphic, structuredClone({ geometry: geometry?.toJson(), attributes }))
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
    if (!this.layer.url) return feature
    const own = this.known.get(this.known.idOf(feature))
    if (!own) {
      this.known.set(feature)
      return feature
    }
    own.setAttributes({ ...own.attributes, ...feature.attributes })
    if (feature.geometry) own.setGeometry(feature.geometry)
    return own
  }
}

function redraw(graphics: Graphic[]): void {
  for (const graphic of graphics) graphic.setSymbol(graphic.symbol)
}
