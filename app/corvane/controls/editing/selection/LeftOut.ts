import type FeatureLayer from '../../../layers/FeatureLayer'
import type MapServiceLayer from '../../../layers/OrluneDynamicMapServiceLayer'

type Definitions = Record<number, string | null | undefined>

/**
 * Hides selected features in the image of a map service while their own layer draws them. Keeps the filters of other
 * code, even those that are set in the meantime.
 */
export default class LeftOut {
  /** By sublayer: the added condition, the filter that includes it, and the filter before. */
  #written = new Map<number, { clause: string; text: string; before: string }>()

  constructor(
    readonly service: MapServiceLayer,
    private layers: FeatureLayer[],
  ) {}

  /** Hides the features that are selected now. Returns whether the service has to draw a new image. */
  update(isQuiet = false): boolean {
    return this.#write(
      (layer) => layer.getSelectedFeatures().map(({ attributes }) => attributes[layer.objectIdField]),
      isQuiet,
    )
  }

  destroy(): void {
    this.#write(() => [], false)
  }

  #write(idsOf: (layer: FeatureLayer) => unknown[], isQuiet: boolean): boolean {
    const { service } = this
    const definitions: Definitions = { ...(service.layerDefinitions as Definitions | null) }
    let isOther = false
    for (const layer of this.layers) {
      const sublayer = layer.layerId ?? 0
      const present = definitions[sublayer] ?? ''
      const before = this.#withoutOwn(sublayer, present)
      const ids = idsOf(layer)
      const clause = ids.length
        ? `("${layer.objectIdField}" NOT IN (${ids.map((id) => `'${id}'`).join()}))`
        : ''
      const text =
        clause && before
          ? `${/\bor\b/i.test(before) ? `(${before})` : before} AND${clause}`
          : clause || before
      if (clause) this.#written.set(sublayer, { clause, text, before })
      else this.#written.delete(sublayer)
      if (text === present) continue
      isOther = true
      if (text) definitions[sublayer] = text
      else delete definitions[sublayer]
    }
    if (isOther)
      service.setLayerDefinitions(
        Object.keys(definitions).length ? (definitions as Record<number, string>) : null,
        isQuiet,
      )
    return isOther
  }

  #withoutOwn(sublayer: number, present: string): string {
    const written = this.#written.get(sublayer)
    if (!written) return present
    if (present === written.text) return written.before
    return present.replace(` AND${written.clause}`, '').replace(written.clause, '')
  }
}
