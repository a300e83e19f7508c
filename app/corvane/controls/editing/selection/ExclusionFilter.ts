import type FeatureLayer from '../../../layers/FeatureLayer'
import type MapServiceLayer from '../../../layers/OrluneDynamicMapServiceLayer'

type Definitions = Record<number, string | null | undefined>

/**
 * Hides selected features in the image of a map service while their own layer draws them. Keeps the filters of other
 * code, even those that are set in the meantime.
 */
export default class ExclusionFilter {
  /** By sublayer: the added condition, the filter that includes it, and the filter before. */
  #applied = new Map<number, { clause: string; text: string; before: string }>()

  constructor(
    readonly service: MapServiceLayer,
    private layers: FeatureLayer[],
  ) {}

  /** Hides the features that are selected now. Returns whether the service has to draw a new image. */
  update(skipRefresh = false): boolean {
    return this.#apply(
      (layer) => layer.getSelectedFeatures().map(({ attributes }) => attributes[layer.objectIdField]),
      skipRefresh,
    )
  }

  destroy(): void {
    this.#apply(() => [], false)
  }

  #apply(getIds: (layer: FeatureLayer) => unknown[], skipRefresh: boolean): boolean {
    const { service } = this
    const definitions: Definitions = { ...(service.layerDefinitions as Definitions | null) }
    let hasChanged = false
    for (const layer of this.layers) {
      const sublayerId = layer.layerId ?? 0
      const current = definitions[sublayerId] ?? ''
      const before = this.#removeOwnClause(sublayerId, current)
      const ids = getIds(layer)
      const clause = ids.length
        ? `("${layer.objectIdField}" NOT IN (${ids.map((id) => `'${id}'`).join()}))`
        : ''
      const text =
        clause && before
          ? `${/\bor\b/i.test(before) ? `(${before})` : before} AND${clause}`
          : clause || before
      if (clause) this.#applied.set(sublayerId, { clause, text, before })
      else this.#applied.delete(sublayerId)
      if (text === current) continue
      hasChanged = true
      if (text) definitions[sublayerId] = text
      else delete definitions[sublayerId]
    }
    if (hasChanged)
      service.setLayerDefinitions(
        Object.keys(definitions).length ? (definitions as Record<number, string>) : null,
        skipRefresh,
      )
    return hasChanged
  }

  #removeOwnClause(sublayerId: number, current: string): string {
    const applied = this.#applied.get(sublayerId)
    if (!applied) return current
    if (current === applied.text) return applied.before
    return current.replace(` AND${applied.clause}`, '').replace(applied.clause, '')
  }
}
