/*
 * Builds the legend tables for a layer drawn with a renderer. A scale-dependent renderer is first
 * resolved for the current scale or level, then createGroups picks a builder by type, and the
 * builder returns groups of rows. Each group that has rows becomes a table, with a subheader if it
 * is titled. For simple, unique-value and class-break renderers, the visual variables decide which
 * ramps accompany the symbols, and they also affect the symbols' color, the titles and the base
 * color of opacity ramps.
 */
import Color from '../../Color'
import type FeatureLayer from '../../layers/FeatureLayer'
import jsapi from '../../nls/jsapi'
import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import type { AnyRenderer } from '../../renderers/jsonUtils'
import type Renderer from '../../renderers/Renderer'
import type UniqueValueRenderer from '../../renderers/UniqueValueRenderer'
import type VectorFieldRenderer from '../../renderers/VectorFieldRenderer'
import type { VisualVariable } from '../../renderers/visualVariables'
import { isPicture } from '../../symbols/shapes'
import createClassRows, { isUnclassed, type SymbolRenderer } from './createClassRows'
import createRamp from './createRamp'
import createSwatch from './createSwatch'
import createTemporalRows from './createTemporalRows'
import { createDotSwatch, getDotTitle } from './dotDensity'
import { getHeatmapStops } from './heatmap'
import { getMiddleColor, getRampStops } from './rampStops'
import { createRowsTable, createSubheader, type Row } from './rowsTable'
import createSizeRows from './sizeLegend'
import { getFieldAlias, getHeatTitle, getRampTitle, getRendererTitle } from './titles'

export interface RendererOptions {
  alignRight?: boolean
  /** Hides the default symbol, which stands for all other values. */
  hidesDefault?: boolean
  /** From 0 to 1. */
  opacity: number
  /** The map's scale and level. Renderers and sizes can depend on them. */
  scale: number
  level: number
}

type Layer = Partial<FeatureLayer>
/**
 * A missing key means that this part of the look doesn't depend on the data.
 */
type Variables = Partial<Record<'color' | 'size' | 'opacity', VisualVariable>>

/** Rows with a common title, which may be empty. */
interface Group {
  title?: string
  rows: Row[]
}

/** The border of ramps, and the base color of opacity ramps if the symbols have no color of their own. */
const [borderColor, transparencyRampColor] = [new Color('#b4b4b4'), new Color('#5a5a5a')]

/** The legend of a layer that the page draws. Empty if there is none. */
export default function createRendererRows(layer: Layer, options: RendererOptions): HTMLElement[] {
  const layerRenderer = layer.renderer as AnyRenderer | null | undefined
  // Ranges of type "zoom" are looked up by level, others by scale. If no renderer is found for it,
  // the legend is empty.
  const renderer =
    layerRenderer?.type === 'scaleDependent'
      ? (layerRenderer.getRenderer(
          layerRenderer.rangeType === 'zoom' ? options.level : options.scale,
        ) as AnyRenderer | null)
      : layerRenderer
  if (!renderer) return []
  // Filtering comes before the titles are added, so no subheader is left standing above nothing.
  // Builders can therefore return a title with empty rows.
  return createGroups(renderer, layer, options)
    .filter(({ rows }) => rows.length)
    .flatMap(({ title, rows }) => [
      ...(title ? [createSubheader(title)] : []),
      createRowsTable(rows, options.alignRight ?? false),
    ])
}

function createGroups(renderer: AnyRenderer, layer: Layer, options: RendererOptions): Group[] {
  switch (renderer.type) {
    case 'heatmap':
      return [createHeatGroup(renderer, layer, options)]
    case 'dotDensity':
      return [createDotGroup(renderer, layer, options)]
    case 'temporal':
      return [{ rows: createTemporalRows(renderer, options.opacity) }]
    case 'vectorField':
      return [createFlowGroup(renderer, options)]
    // Only reached if a scale-dependent renderer yields another one, since createRendererRows
    // resolves a single step.
    case 'scaleDependent':
      return []
    default:
      return createSymbolGroups(renderer, layer, options)
  }
}

function createHeatGroup(renderer: HeatmapRenderer, layer: Layer, { opacity }: RendererOptions): Group {
  const stops = getHeatmapStops(renderer)
  return {
    title: getHeatTitle(renderer, layer),
    rows: stops.length ? [createRamp(stops, { opacity, hasLabels: false })] : [],
  }
}

function createDotGroup(renderer: DotDensityRenderer, layer: Layer, { opacity }: RendererOptions): Group {
  // The alias in the layer's field comes first, then the renderer's own, then the field name.
  const rows = renderer.fields.map(({ name, alias, color }) => ({
    symbol: createDotSwatch(renderer, color, opacity),
    label: layer.getField?.(name)?.alias ?? alias ?? name,
  }))
  return { title: getDotTitle(renderer), rows }
}

/** Symbols of increasing size, for the strength of the flow. */
function createFlowGroup(renderer: VectorFieldRenderer, options: RendererOptions): Group {
  const [variable] = renderer.getVisualVariablesForType('sizeInfo', false)
  const rows = variable ? createSizeRows(renderer, variable, { ...options, hasColorRamp: false }) : []
  // Without a size variable, or if it gives no rows, the default symbol stands alone, so the flow
  // still has a legend.
  return { rows: rows.length ? rows : [{ symbol: createSwatch(renderer.defaultSymbol, options), label: '' }] }
}

/** Symbols with their labels, and then a ramp for each color, size, and opacity that depends on the data. */
function createSymbolGroups(renderer: SymbolRenderer, layer: Layer, options: RendererOptions): Group[] {
  const { opacity } = options
  const variables = getVariables(renderer)
  // If color depends on the data, the symbols are drawn in one color taken from the variable, and
  // the ramp shows the range.
  const color = variables.color && getMiddleColor(renderer, variables.color)
  const defaultSymbolRows = createDefaultRows(renderer, options)
  // With no classes, any ramps are left out as well.
  if (renderer.type !== 'simple' && !renderer.infos.length) return [{ rows: defaultSymbolRows }]

  const rows = createClassRows(
    renderer,
    layer,
    (symbol, template) => symbol && createSwatch(symbol, { opacity, color, template }),
  )
  // If the only symbol has only one ramp, the ramp's title becomes the symbol's label.
  const labelVariable = renderer.type === 'simple' ? getOnlyVariable(variables, layer) : undefined
  // createClassRows returns exactly one row for a simple renderer, so the first row exists. Its
  // own label is overwritten.
  if (labelVariable) rows[0]!.label = getRampTitle(labelVariable, layer)
  const ramps = Object.entries(variables).map(([kind, variable]): Group => {
    // An expression is always titled. A field is titled only if the layer knows it and its title
    // isn't already the symbol's label, so a simple renderer with just one size field doesn't show
    // the same title twice.
    const hasTitle =
      !!variable.valueExpression || (variable !== labelVariable && !!findField(variable, layer))
    return {
      title: hasTitle ? getRampTitle(variable, layer) : '',
      rows:
        kind === 'size'
          ? createSizeRows(renderer, variable, { ...options, hasColorRamp: !!variables.color })
          : createRampRows(renderer, variable, opacity, kind === 'opacity' ? getBaseColor(renderer) : null),
    }
  })
  if (renderer.type === 'simple') return [{ rows }, ...ramps, { rows: defaultSymbolRows }]
  // Here variables.size is the size variable, not a count. If it exists, its rows of sized symbols
  // take the place of the single class symbol.
  if (isUnclassed(renderer))
    return [{ rows: variables.size ? [] : rows }, ...ramps, { rows: defaultSymbolRows }]
  // The default symbol shares a table with the classes, as one more of them, and comes before the
  // ramps.
  return [
    { title: getTitle(renderer, layer, !!variables.size), rows: [...rows, ...defaultSymbolRows] },
    ...ramps,
  ]
}

function createDefaultRows(renderer: SymbolRenderer, { hidesDefault, opacity }: RendererOptions): Row[] {
  const { defaultSymbol, defaultLabel } = renderer as Partial<UniqueValueRenderer>
  if (!defaultSymbol || hidesDefault) return []
  const label = defaultLabel || jsapi.widgets.legend.NLS_otherValues
  return [{ symbol: createSwatch(defaultSymbol, { opacity }), label }]
}

function getTitle(renderer: SymbolRenderer, layer: Layer, hasSizes: boolean): string {
  if (renderer.type === 'classBreaks') return getRendererTitle(renderer, layer)
  const { attributeField: field } = renderer as UniqueValueRenderer
  // Unique values get a title only if symbol sizes also follow the data, and only if their field
  // is given by name.
  return hasSizes && typeof field === 'string' ? getFieldAlias(layer, field) : ''
}

function createRampRows(
  renderer: Renderer,
  variable: VisualVariable,
  opacity: number,
  baseColor: Color | null,
): Row[] {
  const stops = getRampStops(renderer, variable, baseColor)
  if (!stops.length) return []
  // A base color is passed only for opacity ramps, so it also decides whether the checkerboard is
  // shown.
  return [createRamp(stops, { opacity, hasLabels: true, borderColor, isTransparent: !!baseColor })]
}

/** The base color of opacity ramps: that of the only symbol, or else a neutral one. */
function getBaseColor(renderer: SymbolRenderer): Color {
  const { color } = getVariables(renderer)
  // When colors vary by data or by value, no single symbol color would represent the layer.
  if (color || renderer.type === 'uniqueValue') return transparencyRampColor
  // A simple renderer carries its symbol itself. Class breaks count only with exactly one class:
  // two or more give null, and so the neutral color.
  const onlyClass =
    renderer.type === 'simple' ? renderer : renderer.infos.length === 1 ? renderer.infos[0]! : null
  // Pictures, and symbols without a color, also fall back to the neutral color.
  return (
    (onlyClass?.symbol && !isPicture(onlyClass.symbol) && onlyClass.symbol.color) || transparencyRampColor
  )
}

/** The visual variables that depend on the data, in the order in which a legend shows them. */
function getVariables(renderer: Renderer): Variables {
  // The order of these keys is the order of the ramps, because it is kept through to
  // Object.entries in createSymbolGroups.
  const kinds = { color: 'colorInfo', size: 'sizeInfo', opacity: 'opacityInfo' } as const
  const entries = Object.entries(kinds).flatMap(([name, kind]) => {
    // Only the first variable of each kind is used. It is dropped if it has neither a field name
    // nor an expression.
    const [variable] = renderer.getVisualVariablesForType(kind, false)
    return variable && (typeof variable.field === 'string' || variable.valueExpression)
      ? [[name, variable]]
      : []
  })
  return Object.fromEntries(entries)
}

function findField({ field }: VisualVariable, layer: Layer) {
  return typeof field === 'string' ? layer.getField?.(field) : undefined
}

function getOnlyVariable(variables: Variables, layer: Layer): VisualVariable | undefined {
  // With both color and size, for example, others isn't empty and nothing is returned, so each
  // ramp keeps its own title.
  const [variable, ...others] = Object.values(variables)
  return variable && !others.length && findField(variable, layer) ? variable : undefined
}
