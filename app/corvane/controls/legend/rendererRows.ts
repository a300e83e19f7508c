/*
 * Turns a layer's renderer into the HTML elements of its legend. The renderer is resolved for the
 * map's scale or level, and its type then decides which function builds the groups of rows. Each
 * group that has rows becomes an optional title followed by a table. Renderers with symbols take
 * the longest path: their visual variables can recolor the swatches, change the titles and add
 * ramps. Nothing is stored between calls, so a change of scale or opacity needs a new call.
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
import classRows, { isUnclassed, type SymbolRenderer } from './classRows'
import { dotSwatch, dotTitle } from './dotDensity'
import { getHeatmapStops } from './heatmap'
import ramp from './ramp'
import { getRampStops, middleColor } from './rampStops'
import { type Row, rowsTable, subHeader } from './rowsTable'
import sizeRows from './sizeLegend'
import swatch from './swatch'
import temporalRows from './temporalRows'
import { fieldAlias, heatTitle, rampTitle, rendererTitle } from './titles'

export interface RendererLook {
  /**
   * Puts the symbols after their labels. A missing value counts as false.
   */
  alignRight?: boolean
  /** Hides the default symbol, which stands for all other values. */
  hidesDefault?: boolean
  /** From 0 to 1. */
  opacity: number
  /** The map's scale and level. Renderers and sizes can depend on them. */
  scale: number
  /**
   * Takes the place of the scale if a scale-dependent renderer has the `rangeType` 'zoom'.
   */
  level: number
}

type Layer = Partial<FeatureLayer>
/**
 * A key is present only if its variable depends on the data, so the keys also tell which ramps to
 * build.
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
export default function rendererRows(layer: Layer, look: RendererLook): HTMLElement[] {
  const given = layer.renderer as AnyRenderer | null | undefined
  // A scale-dependent renderer only refers to others, so it is replaced before its type matters.
  // If it has none for this scale, the result is null and the legend stays empty.
  const renderer =
    given?.type === 'scaleDependent'
      ? (given.getRenderer(given.rangeType === 'zoom' ? look.level : look.scale) as AnyRenderer | null)
      : given
  if (!renderer) return []
  // Groups without rows are dropped together with their titles, so the functions that build them
  // can return empty ones.
  return groupsOf(renderer, layer, look)
    .filter(({ rows }) => rows.length)
    .flatMap(({ title, rows }) => [
      ...(title ? [subHeader(title)] : []),
      rowsTable(rows, look.alignRight ?? false),
    ])
}

function groupsOf(renderer: AnyRenderer, layer: Layer, look: RendererLook): Group[] {
  switch (renderer.type) {
    case 'heatmap':
      return [heatGroup(renderer, layer, look)]
    case 'dotDensity':
      return [dotGroup(renderer, layer, look)]
    case 'temporal':
      return [{ rows: temporalRows(renderer, look.opacity) }]
    case 'vectorField':
      return [flowGroup(renderer, look)]
    // Only reached if a scale-dependent renderer yields another one, because the outer one is
    // already resolved.
    case 'scaleDependent':
      return []
    default:
      return symbolGroups(renderer, layer, look)
  }
}

function heatGroup(renderer: HeatmapRenderer, layer: Layer, { opacity }: RendererLook): Group {
  const stops = getHeatmapStops(renderer)
  // Without stops there must be no row at all, or the title would appear above an empty ramp.
  return {
    title: heatTitle(renderer, layer),
    rows: stops.length ? [ramp(stops, { opacity, hasLabels: false })] : [],
  }
}

function dotGroup(renderer: DotDensityRenderer, layer: Layer, { opacity }: RendererLook): Group {
  // The alias in the layer comes first, then the one in the renderer, and then the field's name.
  const rows = renderer.fields.map(({ name, alias, color }) => ({
    symbol: dotSwatch(renderer, color, opacity),
    label: layer.getField?.(name)?.alias ?? alias ?? name,
  }))
  return { title: dotTitle(renderer), rows }
}

/** Symbols of increasing size, for the strength of the flow. */
function flowGroup(renderer: VectorFieldRenderer, look: RendererLook): Group {
  // Only the first size variable counts.
  const [variable] = renderer.getVisualVariablesForType('sizeInfo', false)
  const rows = variable ? sizeRows(renderer, variable, { ...look, isColoured: false }) : []
  // Without sizes to show, a single default symbol without a label stands for the flow.
  return { rows: rows.length ? rows : [{ symbol: swatch(renderer.defaultSymbol, look), label: '' }] }
}

/** Symbols with their labels, and then a ramp for each color, size, and opacity that depends on the data. */
function symbolGroups(renderer: SymbolRenderer, layer: Layer, look: RendererLook): Group[] {
  const { opacity } = look
  const variables = variablesOf(renderer)
  // One color from the ramp stands for all classes. Without a color variable, the swatches keep
  // their own colors.
  const color = variables.color && middleColor(renderer, variables.color)
  const others = defaultRows(renderer, look)
  // Without classes, only the default symbol is left to show, and the ramps are left out too.
  if (renderer.type !== 'simple' && !renderer.infos.length) return [{ rows: others }]

  const rows = classRows(
    renderer,
    layer,
    (symbol, template) => symbol && swatch(symbol, { opacity, color, template }),
  )
  // If the only symbol has only one ramp, the ramp's title becomes the symbol's label.
  const titled = renderer.type === 'simple' ? onlyFieldOf(variables, layer) : undefined
  // The title moves from the ramp to the symbol. This needs `classRows` to return at least one row
  // for a simple renderer.
  if (titled) rows[0]!.label = rampTitle(titled, layer)
  const ramps = Object.entries(variables).map(([kind, variable]): Group => {
    // A variable with an expression asks for a title in any case. One with only a field needs a
    // field that the layer knows, and loses its title if that already labels the symbol.
    const isNamed = !!variable.valueExpression || (variable !== titled && !!fieldOf(variable, layer))
    return {
      title: isNamed ? rampTitle(variable, layer) : '',
      rows:
        kind === 'size'
          ? sizeRows(renderer, variable, { ...look, isColoured: !!variables.color })
          : rampRows(renderer, variable, opacity, kind === 'opacity' ? baseColorOf(renderer) : null),
    }
  })
  if (renderer.type === 'simple') return [{ rows }, ...ramps, { rows: others }]
  // With a size variable, the group of symbols is left empty and `rendererRows` drops it.
  if (isUnclassed(renderer)) return [{ rows: variables.size ? [] : rows }, ...ramps, { rows: others }]
  // The default symbol belongs to the classes here, so it shares their table and comes before the
  // ramps.
  return [{ title: titleOf(renderer, layer, !!variables.size), rows: [...rows, ...others] }, ...ramps]
}

function defaultRows(renderer: SymbolRenderer, { hidesDefault, opacity }: RendererLook): Row[] {
  const { defaultSymbol, defaultLabel } = renderer as Partial<UniqueValueRenderer>
  if (!defaultSymbol || hidesDefault) return []
  // An empty label is replaced too, not only a missing one.
  const label = defaultLabel || jsapi.widgets.legend.NLS_otherValues
  return [{ symbol: swatch(defaultSymbol, { opacity }), label }]
}

/**
 * Class breaks use the title that describes their field. Unique values get one only if sizes vary
 * as well, and only if their field is a string.
 */
function titleOf(renderer: SymbolRenderer, layer: Layer, hasSizes: boolean): string {
  if (renderer.type === 'classBreaks') return rendererTitle(renderer, layer)
  const { attributeField: field } = renderer as UniqueValueRenderer
  return hasSizes && typeof field === 'string' ? fieldAlias(layer, field) : ''
}

function rampRows(
  renderer: Renderer,
  variable: VisualVariable,
  opacity: number,
  baseColor: Color | null,
): Row[] {
  const stops = getRampStops(renderer, variable, baseColor)
  if (!stops.length) return []
  // Only opacity ramps get a base color, so its presence also marks the ramp as transparent.
  return [ramp(stops, { opacity, hasLabels: true, borderColor, isTransparent: !!baseColor })]
}

/** The base color of opacity ramps: that of the only symbol, or else a neutral one. */
function baseColorOf(renderer: SymbolRenderer): Color {
  const { color } = variablesOf(renderer)
  // A color variable or unique values leave no single color to start from.
  if (color || renderer.type === 'uniqueValue') return transparencyRampColor
  // Class breaks count only if there is exactly one. With three breaks this is null, and the
  // neutral color is used.
  const only = renderer.type === 'simple' ? renderer : renderer.infos.length === 1 ? renderer.infos[0]! : null
  return (only?.symbol && !isPicture(only.symbol) && only.symbol.color) || transparencyRampColor
}

/** The visual variables that depend on the data, in the order in which a legend shows them. */
function variablesOf(renderer: Renderer): Variables {
  // The order of the keys decides the order of the ramps.
  const kinds = { color: 'colorInfo', size: 'sizeInfo', opacity: 'opacityInfo' } as const
  const found = Object.entries(kinds).flatMap(([name, kind]) => {
    const [variable] = renderer.getVisualVariablesForType(kind, false)
    // A variable needs a field name or an expression. One whose field isn't a string is left out
    // unless it also has an expression.
    return variable && (typeof variable.field === 'string' || variable.valueExpression)
      ? [[name, variable]]
      : []
  })
  return Object.fromEntries(found)
}

function fieldOf({ field }: VisualVariable, layer: Layer) {
  return typeof field === 'string' ? layer.getField?.(field) : undefined
}

function onlyFieldOf(variables: Variables, layer: Layer): VisualVariable | undefined {
  // With both color and size, `more` has one item and the result is undefined, so no title moves
  // to the symbol.
  const [only, ...more] = Object.values(variables)
  return only && !more.length && fieldOf(only, layer) ? only : undefined
}
