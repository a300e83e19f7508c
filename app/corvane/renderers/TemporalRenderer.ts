/*
 * Hands each feature to one of two other renderers, depending on whether it is in a set of latest
 * observations. The set starts empty and only `updateLatest` replaces it, so that method has to
 * run after graphics change and before symbols are requested. Until then, features go to
 * `observationRenderer`.
 */
import type Graphic from '../graphic'
import type TimeInfo from '../layers/TimeInfo'
import type MapSymbol from '../symbols/MapSymbol'
import Renderer, { type RendererJSON, type WithAttributes } from './Renderer'

/** Draws the latest observation of each object differently from earlier ones. */
export default class TemporalRenderer extends Renderer {
  readonly declaredClass = 'corvane.renderer.TemporalRenderer'
  readonly type = 'temporal'
  #latest: ReadonlySet<Graphic> = new Set()

  /** `otherSettings` contains the other settings from the renderer's JSON. */
  constructor(
    public observationRenderer: Renderer | null,
    public latestObservationRenderer: Renderer | null = null,
    private otherSettings: Partial<RendererJSON> = {},
  ) {
    super()
  }

  override rendererFor(graphic: WithAttributes): Renderer | null {
    // Membership goes by object identity, so a copy with equal attributes counts as an earlier
    // observation.
    const isLatest = this.latestObservationRenderer && this.#latest.has(graphic as Graphic)
    return isLatest ? this.latestObservationRenderer : this.observationRenderer
  }

  override get isScaleDependent(): boolean {
    return !!this.observationRenderer?.isScaleDependent || !!this.latestObservationRenderer?.isScaleDependent
  }

  override get usedFields(): unknown[] {
    const { observationRenderer, latestObservationRenderer } = this
    return [...(observationRenderer?.usedFields ?? []), ...(latestObservationRenderer?.usedFields ?? [])]
  }

  getSymbol(graphic: WithAttributes): MapSymbol | null {
    return this.rendererFor(graphic)?.getSymbol(graphic) ?? null
  }

  /** Finds the latest observation of each object, and returns the graphics that look different now. */
  updateLatest(graphics: Iterable<Graphic>, time: TimeInfo | null): Graphic[] {
    const { trackIdField, startTimeField } = time ?? {}
    // A missing or non-numeric time counts as 0, so it loses to any positive time.
    const getTime = ({ attributes }: Graphic) => Number(startTimeField && attributes[startTimeField]) || 0
    const latestByTrack = new Map<unknown, Graphic>()
    for (const graphic of graphics) {
      // Without a track field, all graphics share the key null, and just one of them ends up as
      // the latest.
      const trackId = trackIdField ? graphic.attributes[trackIdField] : null
      const previous = latestByTrack.get(trackId)
      // On equal times the later graphic in the iteration wins.
      if (!previous || getTime(graphic) >= getTime(previous)) latestByTrack.set(trackId, graphic)
    }
    const [before, latest] = [this.#latest, new Set(latestByTrack.values())]
    this.#latest = latest
    // Keeps graphics that are in exactly one of the sets, so none appears twice. With A and B
    // before and B and C now, the result is C and A. It can include graphics that are no longer in
    // `graphics`.
    return [...latest, ...before].filter((graphic) => latest.has(graphic) !== before.has(graphic))
  }

  toJson(): RendererJSON {
    // The other settings come first, so that they can't override the type or the two renderers.
    return {
      ...this.otherSettings,
      type: this.type,
      observationRenderer: this.observationRenderer?.toJson() ?? null,
      latestObservationRenderer: this.latestObservationRenderer?.toJson() ?? null,
    }
  }
}
