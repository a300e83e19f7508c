import type { VectorTileFeature } from '@mapbox/vector-tile'
import {
  featureFilter,
  latest,
  normalizePropertyExpression,
  type StylePropertyExpression,
} from '@maplibre/maplibre-gl-style-spec'

export interface LayerJson {
  id: string
  type: string
  source?: string
  'source-layer'?: string
  minzoom?: number
  maxzoom?: number
  filter?: unknown
  layout?: Record<string, unknown>
  paint?: Record<string, unknown>
}

/** The properties of each type of layer. */
type PropertySpecs = Record<string, Record<string, { default?: unknown }>>

/** One layer of a style document at one zoom level. */
export default class StyleLayer {
  readonly type: string
  readonly source?: string
  readonly sourceLayer?: string
  #expressions = new Map<string, StylePropertyExpression>()
  #filter: ReturnType<typeof featureFilter>

  constructor(
    private json: LayerJson,
    private zoom: number,
  ) {
    this.type = json.type
    this.source = json.source
    this.sourceLayer = json['source-layer']
    this.#filter = featureFilter(json.filter as Parameters<typeof featureFilter>[0], json.id)
  }

  get isVisible(): boolean {
    const { minzoom = 0, maxzoom = Infinity, layout } = this.json
    return this.zoom >= minzoom && this.zoom < maxzoom && layout?.visibility !== 'none'
  }

  accepts(feature: VectorTileFeature): boolean {
    return this.#filter.filter(this.#globals, asFeature(feature))
  }

  /** The value of a property for a feature, or its default if the style doesn't set it. */
  value<T>(name: string, feature?: VectorTileFeature): T {
    const kind = this.json.paint && name in this.json.paint ? 'paint' : 'layout'
    const specified = this.json[kind]?.[name]
    const specs = latest as unknown as PropertySpecs
    const property = specs[`paint_${this.type}`]?.[name] ?? specs[`layout_${this.type}`]?.[name]
    if (specified === undefined) return property?.default as T
    let expression = this.#expressions.get(name)
    if (!expression) {
      expression = normalizePropertyExpression(
        specified as never,
        `${this.json.id}.${name}`,
        property as never,
      )
      this.#expressions.set(name, expression)
    }
    return expression.evaluate(this.#globals, feature && asFeature(feature)) as T
  }

  get #globals() {
    return { zoom: this.zoom } as Parameters<StylePropertyExpression['evaluate']>[0]
  }
}

function asFeature({ type, id, properties }: VectorTileFeature) {
  return { type, id, properties } as never
}
