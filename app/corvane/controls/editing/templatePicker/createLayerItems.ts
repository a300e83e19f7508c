import { missingValue } from 'rules/drawing/classes'
import type FeatureLayer from '../../../layers/FeatureLayer'
import FeatureTemplate from '../../../layers/FeatureTemplate'
import type { AnyRenderer } from '../../../renderers/jsonUtils'
import type MapSymbol from '../../../symbols/MapSymbol'
import SimpleMarkerSymbol from '../../../symbols/SimpleMarkerSymbol'
import { isUnclassed } from '../../legend/createClassRows'
import type TemplateItem from './TemplateItem'
import type { SymbolInfo } from './TemplateItem'

/** What users can add to a layer: the templates of the layer and its types or, without any, the renderer's classes. */
export default function createLayerItems(layer: FeatureLayer): TemplateItem[] {
  const renderer = getRenderer(layer)
  if (!renderer) return []
  const templates = [
    ...layer.templates.map((template) => ({ template, type: undefined })),
    ...layer.types.flatMap((type) => type.templates.map((template) => ({ template, type }))),
  ]
  if (!templates.length) return getClasses(renderer).map((info) => createClassItem(layer, info))
  const createItems = (getSymbol: typeof symbolOf) =>
    templates.flatMap(({ template, type }): TemplateItem[] => {
      const symbol = getSymbol(template, renderer)
      return symbol ? [{ label: template.name, symbol, layer, type, template, source: template }] : []
    })
  const items = createItems(symbolOf)
  if (items.length) return items
  // No template specifies a class. If there is only one template, offer it once for each class. With several templates,
  // users set the class in the form.
  const classes = templates.length === 1 ? createClassTemplates(templates[0]!.template, renderer) : []
  if (classes.length) return classes.map((item) => ({ ...item, layer, type: templates[0]!.type }))
  return createItems(({ prototype }) => (prototype && getClasses(renderer)[0]?.symbol) ?? null)
}

/** A template with the value of each class. Classes by range or by several fields have no single value to use. */
function createClassTemplates({ prototype, drawingTool }: FeatureTemplate, renderer: AnyRenderer) {
  if (!prototype || renderer.type !== 'uniqueValue' || renderer.attributeField2) return []
  return renderer.infos.map((info) => {
    const { value, symbol, label = String(value), description } = info
    const fieldValue = value === missingValue ? null : value
    const attributes = { ...prototype.attributes, [renderer.attributeField as string]: fieldValue }
    const template = new FeatureTemplate({ name: label, description, drawingTool, prototype: { attributes } })
    return { label, symbol, template, source: info }
  })
}

/** A temporal renderer contains another one for its observations. */
function getRenderer({ renderer }: FeatureLayer): AnyRenderer | null {
  const layerRenderer = renderer as AnyRenderer | null
  return layerRenderer?.type === 'temporal'
    ? (layerRenderer.observationRenderer as AnyRenderer | null)
    : layerRenderer
}

function symbolOf({ prototype }: FeatureTemplate, renderer: AnyRenderer): MapSymbol | null {
  if (!prototype) return null
  if (renderer.type === 'heatmap') return new SimpleMarkerSymbol()
  if (!('infos' in renderer)) return renderer.getSymbol(prototype)
  if (isUnclassed(renderer)) return renderer.infos[0]!.symbol
  // The result of an expression isn't known before the feature exists.
  if (!renderer.attributeField) return renderer.defaultSymbol ?? renderer.infos[0]?.symbol ?? null
  return renderer.getSymbol(prototype)
}

function getClasses(renderer: AnyRenderer): SymbolInfo[] {
  if (renderer.type === 'simple') return [renderer]
  return 'infos' in renderer ? renderer.infos : []
}

function createClassItem(layer: FeatureLayer, info: SymbolInfo): TemplateItem {
  const { symbol, label = String(info.value ?? ''), description } = info
  const symbolInfo = 'declaredClass' in info ? { symbol, label, description } : { ...info }
  return { label, description, symbol, symbolInfo, layer, source: info }
}
