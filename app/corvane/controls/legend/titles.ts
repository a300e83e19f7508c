/*
 * Makes the texts that name a layer and describe what its renderer shows. For fields, a localized
 * template is chosen by the kind of normalization, and `fillTitle` then puts the field aliases
 * into it. An empty string means that there is no title, so callers can test the result directly.
 */
import { substitute } from '../../lang'
import type FeatureLayer from '../../layers/FeatureLayer'
import type ImageServiceLayerMixin from '../../layers/ImageServiceLayerMixin'
import type Layer from '../../layers/layer'
import jsapi from '../../nls/jsapi'
import type ClassBreaksRenderer from '../../renderers/ClassBreaksRenderer'
import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import type { AnyRenderer } from '../../renderers/jsonUtils'
import type { VisualVariable } from '../../renderers/visualVariables'

const texts = jsapi.widgets.legend

/** What the authoring tool noted about a visual variable. */
interface VariableInfo {
  type?: string
  style?: string
}

/** A layer's title, or else the name of its service in the URL and the layer's name there. */
export function getServiceTitle({ title, url, name }: Pick<Layer, 'title' | 'url' | 'name'>): string {
  if (title) return title
  // A URL that ends in 'Parks/MapServer/0' gives 'Parks', so with the name 'Trails' the title is
  // 'Parks - Trails'.
  const [, service] = /([^/]+)\/(?:Map|Image|Feature)Server/i.exec(url ?? '') ?? []
  // If the URL has another form, all of it takes the place of the service's name. Empty parts are
  // removed first, so no separator is left over.
  return [service ?? url, name].filter(Boolean).join(' - ')
}

type MaybeFlow = Pick<Layer, 'declaredClass'> &
  Partial<Pick<ImageServiceLayerMixin, 'vectorFieldPixelFilter'>>

/** The unit of the speeds that a vector field layer shows. Empty for other layers. */
export function getFlowUnit({ declaredClass, vectorFieldPixelFilter }: MaybeFlow): string {
  if (!declaredClass.endsWith('VectorLayer')) return ''
  const { outputUnit, inputUnit } = vectorFieldPixelFilter ?? {}
  // The output unit goes before the input unit. A unit without a localized text gives an empty
  // string.
  return (texts as Record<string, string>)[`NLS_${outputUnit ?? inputUnit}`] ?? ''
}

export function getFieldAlias(layer: Partial<FeatureLayer>, name: string): string {
  // An empty alias also falls back to the name.
  return layer.getField?.(name)?.alias || name
}

/** Describes the field that a renderer's classes show. */
export function getRendererTitle(renderer: ClassBreaksRenderer, layer: Partial<FeatureLayer>): string {
  const { attributeField, normalizationField, normalizationType } = renderer
  const field = typeof attributeField === 'string' ? attributeField : ''
  // A normalization field is checked first, then the percentage of the total, and a plain field
  // last. Without any of them, the template is empty and becomes the result.
  const template = normalizationField
    ? texts.showNormField
    : normalizationType === 'percent-of-total'
      ? texts.showNormPct
      : field && texts.showField
  return template && fillTitle(template, layer, field, normalizationField)
}

/** Describes what a layer's class breaks or heat map show, because their labels don't. Empty for other renderers. */
export function describeSubject(layer: FeatureLayer, scale: number): string {
  const renderer = layer._rendererAt(scale) as AnyRenderer | null
  if (renderer?.type === 'classBreaks' && !renderer.hasVisualVariables())
    return getRendererTitle(renderer, layer)
  return renderer?.type === 'heatmap' ? getHeatTitle(renderer, layer) : ''
}

export function getHeatTitle({ field }: HeatmapRenderer, layer: Partial<FeatureLayer>): string {
  // Unlike `getFieldAlias`, this doesn't fall back to the field's name.
  return (field && layer.getField?.(field)?.alias) || ''
}

export function getRampTitle(variable: VisualVariable, layer: Partial<FeatureLayer>): string {
  const { legendOptions, normalizationField } = variable
  // A title from the legend options replaces the generated one.
  if (legendOptions?.title) return legendOptions.title
  const field = typeof variable.field === 'string' ? variable.field : ''
  const ratioTexts: Record<string, string> = {
    percentTotal: texts.showRatioPercentTotal,
    percent: texts.showRatioPercent,
    ratio: texts.showRatio,
  }
  const variableInfos = (layer.renderer?.authoringInfo?.['visualVariables'] ?? []) as VariableInfo[]
  // Takes the first color entry whose style has a text of its own. The style matters only with a
  // normalization field: 'percent' then selects `showRatioPercent`, while no known style selects
  // `showNormField`.
  const { style = '' } =
    variableInfos.find(({ type, style }) => type === 'colorInfo' && style && style in ratioTexts) ?? {}
  const template = normalizationField ? (ratioTexts[style] ?? texts.showNormField) : field && texts.showField
  return template && fillTitle(template, layer, field, normalizationField)
}

function fillTitle(template: string, layer: Partial<FeatureLayer>, field: string, normField = ''): string {
  return substitute(
    { field: getFieldAlias(layer, field), normField: getFieldAlias(layer, normField) },
    template,
  )
}
