import type Graphic from '../graphic'
import type TimeInfo from '../layers/TimeInfo'
import type MapSymbol from '../symbols/MapSymbol'
import Renderer, { type RendererJSON, type WithAttributes } from './Renderer'

/** Draws the latest observation of each object differently from earlier ones. */
export default class TemporalRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.TemporalRenderer'
  readonly type = 'temporal'
  #latest: ReadonlySet<Graphic> = new Set()

  /** `stored` contains the other settings from the renderer's JSON. */
  constructor(
    public observationRenderer: Renderer | null,
    public latestObservationRenderer: Renderer | null = null,
    private stored: Partial<RendererJSON> = {},
  ) {
    super()
  }

  override partFor(graphic: WithAttributes): Renderer | null {
    const isLatest = this.latestObservationRenderer && this.#latest.has(graphic as Graphic)
    return isLatest ? this.latestObservationRenderer : this.observationRenderer
  }

  override get isByScale(): boolean {
    return !!this.observationRenderer?.isByScale || !!this.latestObservationRenderer?.isByScale
  }

  override get fieldsRead(): unknown[] {
    const { observationRenderer, latestObservationRenderer } = this
    return [...(observationRenderer?.fieldsRead ?? []), ...(latestObservationRenderer?.fieldsRead ?? [])]
  }

  getSymbol(graphic: WithAttributes): MapSymbol | null {
    return this.partFor(graphic)?.getSymbol(graphic) ?? null
  }

  /** Finds the latest observation of each object, and returns the graphics that look different now. */
  tellApart(graphics: Iterable<Graphic>, time: TimeInfo | null): Graphic[] {
    const { trackIdField, startTimeField } = time ?? {}
    const momentOf = ({ attributes }: Graphic) => Number(startTimeField && attributes[startTimeField]) || 0
    const found = new Map<unknown, Graphic>()
    for (const graphic of graphics) {
      const thing = trackIdField ? graphic.attributes[trackIdField] : null
      const known = found.get(thing)
      if (!known || momentOf(graphic) >= momentOf(known)) found.set(thing, graphic)
    }
    const [before, latest] = [this.#latest, new Set(found.values())]
    this.#latest = latest
    return [...latest, ...before].filter((graphic) => latest.has(graphic) !== before.has(graphic))
  }

  toJson(): RendererJSON {
    return {
      ...this.stored,
      type: this.type,
      observationRenderer: this.observationRenderer?.toJson() ?? null,
      latestObservationRenderer: this.latestObservationRenderer?.toJson() ?? null,
    }
  }
}
