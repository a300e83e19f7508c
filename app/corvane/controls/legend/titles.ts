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

/** What the tool that made a renderer says of its variables. */
interface Noted {
  type?: string
  style?: string
}

/** A layer's own title, else what its address and its service call it. */
export function serviceTitle({ title, url, name }: Pick<Layer, 'title' | 'url' | 'name'>): string {
  if (title) return title
  const [, service] = /([^/]+)\/(?:Map|Image|Feature)Server/i.exec(url ?? '') ?? []
  return [service ?? url, name].filter(Boolean).join(' - ')
}

type MaybeFlow = Pick<Layer, 'declaredClass'> &
  Partial<Pick<ImageServiceLayerMixin, 'vectorFieldPixelFilter'>>

/** In what a layer's marks tell how strongly something flows; nothing for all other layers. */
export function flowUnit({ declaredClass, vectorFieldPixelFilter }: MaybeFlow): string {
  if (!declaredClass.endsWith('VectorLayer')) return ''
  const { outputUnit, inputUnit } = vectorFieldPixelFilter ?? {}
  return (texts as Record<string, string>)[`NLS_${outputUnit ?? inputUnit}`] ?? ''
}

export function fieldAlias(layer: Partial<FeatureLayer>, name: string): string {
  return layer.getField?.(name)?.alias || name
}

/** What the classes of a renderer are about. */
export function rendererTitle(renderer: ClassBreaksRenderer, layer: Partial<FeatureLayer>): string {
  const { attributeField, normalizationField, normalizationType } = renderer
  const field = typeof attributeField === 'string' ? attributeField : ''
  const template = normalizationField
    ? texts.showNormField
    : normalizationType === 'percent-of-total'
      ? texts.showNormPct
      : field && texts.showField
  return template && filled(template, layer, field, normalizationField)
}

/** What the colours or sizes of a layer's features are about, where no label says it. */
export function subjectOf(layer: FeatureLayer, scale: number): string {
  const renderer = layer._rendererAt(scale) as AnyRenderer | null
  if (renderer?.type === 'classBreaks' && !renderer.hasVisualVariables())
    return rendererTitle(renderer, layer)
  return renderer?.type === 'heatmap' ? heatTitle(renderer, layer) : ''
}

export function heatTitle({ field }: HeatmapRenderer, layer: Partial<FeatureLayer>): string {
  return (field && layer.getField?.(field)?.alias) || ''
}

/** What a ramp is about. */
export function rampTitle(variable: VisualVariable, layer: Partial<FeatureLayer>): string {
  const { legendOptions, normalizationField } = variable
  if (legendOptions?.title) return legendOptions.title
  const field = typeof variable.field === 'string' ? variable.field : ''
  const ratios: Record<string, string> = {
    percentTotal: texts.showRatioPercentTotal,
    percent: texts.showRatioPercent,
    ratio: texts.showRatio,
  }
  const noted = (layer.renderer?.authoringInfo?.['visualVariables'] ?? []) as Noted[]
  const { style = '' } =
    noted.find(({ type, style }) => type === 'colorInfo' && style && style in ratios) ?? {}
  const template = normalizationField ? (ratios[style] ?? texts.showNormField) : field && texts.showField
  return template && filled(template, layer, field, normalizationField)
}

function filled(template: string, layer: Partial<FeatureLayer>, field: string, normField = ''): string {
  return substitute({ field: fieldAlias(layer, field), normField: fieldAlias(layer, normField) }, template)
}
