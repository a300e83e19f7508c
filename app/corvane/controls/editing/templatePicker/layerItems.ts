import type FeatureLayer from '../../../layers/FeatureLayer'
import type FeatureTemplate from '../../../layers/FeatureTemplate'
import type { AnyRenderer } from '../../../renderers/jsonUtils'
import type MapSymbol from '../../../symbols/MapSymbol'
import SimpleMarkerSymbol from '../../../symbols/SimpleMarkerSymbol'
import { isUnclassed } from '../../legend/classRows'
import type TemplateItem from './TemplateItem'
import type { SymbolInfo } from './TemplateItem'

/**
 * What can be added to a layer: its templates and those of its types. Where there are none, or nobody would see what
 * they add, the classes of its renderer.
 */
export default function layerItems(layer: FeatureLayer): TemplateItem[] {
  const renderer = rendererOf(layer)
  if (!renderer) return []
  const templates = [
    ...layer.templates.map((template) => ({ template, type: undefined })),
    ...layer.types.flatMap((type) => type.templates.map((template) => ({ template, type }))),
  ]
  const items = templates.flatMap(({ template, type }): TemplateItem[] => {
    const symbol = symbolOf(template, renderer)
    return symbol ? [{ label: template.name, symbol, layer, type, template, source: template }] : []
  })
  // A range names no value that a feature could begin with, and a class of another field leaves its type open.
  const isOpen = renderer.type === 'classBreaks' || layer.types.length > 0
  if (items.length || (templates.length && isOpen)) return items
  return classesOf(renderer).map((info) => classItem(layer, info))
}

/** Where things are is told apart from where they were; what is added, is. */
function rendererOf({ renderer }: FeatureLayer): AnyRenderer | null {
  const given = renderer as AnyRenderer | null
  return given?.type === 'temporal' ? (given.observationRenderer as AnyRenderer | null) : given
}

function symbolOf({ prototype }: FeatureTemplate, renderer: AnyRenderer): MapSymbol | null {
  if (!prototype) return null
  if (renderer.type === 'heatmap') return new SimpleMarkerSymbol()
  if (!('infos' in renderer)) return renderer.getSymbol(prototype)
  if (isUnclassed(renderer)) return renderer.infos[0]!.symbol
  // What an expression makes of a feature that isn't there yet, nobody knows.
  if (!renderer.attributeField) return renderer.defaultSymbol ?? renderer.infos[0]?.symbol ?? null
  return renderer.getSymbol(prototype)
}

function classesOf(renderer: AnyRenderer): SymbolInfo[] {
  if (renderer.type === 'simple') return [renderer]
  return 'infos' in renderer ? renderer.infos : []
}

function classItem(layer: FeatureLayer, info: SymbolInfo): TemplateItem {
  const { symbol, label = String(info.value ?? ''), description } = info
  const symbolInfo = 'declaredClass' in info ? { symbol, label, description } : { ...info }
  return { label, description, symbol, symbolInfo, layer, source: info }
}
