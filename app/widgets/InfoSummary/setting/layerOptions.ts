import PopupTemplate from 'corvane/controls/PopupTemplate'
import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { LayerRecord } from '../InfoSummaryConfig'
import findSource from '../js/findSource'

/** A layer that can be listed, with what is saved of it. */
export interface LayerOption {
  title: string
  /** What it is on the map. */
  info: LayerInfo
  layer: Omit<LayerRecord, 'layer' | 'label' | 'refresh' | 'symbolData'>
  /** Whether its server draws it with other symbols, too. */
  supportsDynamic: boolean
  isCollection: boolean
}

interface Offer {
  options: LayerOption[]
  /** Titles of services whose layers lie in groups. */
  refused: string[]
}

/** Offers what the panel can list: the layers of the map from the top, then those within others. */
export default async function layerOptions(model: LayerInfos): Promise<Offer> {
  const singles: Promise<LayerOption | null>[] = []
  const inner: Promise<LayerOption | null>[] = []
  const refused: string[] = []
  for (const info of model._layerInfos) {
    const { newSubLayers } = info
    if (!newSubLayers.length) singles.unshift(optionOf(model, info))
    else if (newSubLayers.some((child) => child.newSubLayers.length)) refused.push(info.title ?? '')
    else inner.push(...newSubLayers.map((child) => optionOf(model, child, info)))
  }
  const options = await Promise.all([...singles, ...inner])
  return { options: options.filter((option) => option !== null), refused }
}

async function optionOf(model: LayerInfos, info: LayerInfo, parent?: LayerInfo): Promise<LayerOption | null> {
  const { id, title = id } = info
  const entry = (parent ?? info).originOperLayer
  const ids = { id, parentLayerID: parent?.id, itemId: entry.itemId }
  const source = findSource(model, { ...ids, layer: title, label: title })
  if (!source) return null
  if (source.type !== 'Sublayer') {
    const { geometryType, renderer, url } = source.layer
    const isCollection = source.type === 'Feature Collection'
    const layer = plain({ url: url ?? undefined, ...ids, geometryType, renderer: renderer?.toJson() })
    return { title, info: source.info, layer, supportsDynamic: !isCollection, isCollection }
  }
  const { url, subLayerId, layer: service } = source
  // Without its description it can be listed, though not drawn.
  const definition = await info.originOperLayer.mapService?.layerInfo._getSublayerDefinition(subLayerId)
  const { geometryType, drawingInfo, fields } = (definition ?? {}) as LayerDefinitionJSON
  const template = service.infoTemplates?.[subLayerId]?.infoTemplate
  const layer = plain({
    url,
    ...ids,
    geometryType,
    renderer: drawingInfo?.renderer as RendererJSON | undefined,
    drawingInfo,
    fields,
    oidFieldName: fields?.find(({ type }) => type === 'corvaneFieldTypeOID'),
    subLayerId,
    infoTemplate: template instanceof PopupTemplate ? { info: template.info } : undefined,
  })
  return {
    title,
    info: source.info,
    layer,
    supportsDynamic: service.supportsDynamicLayers,
    isCollection: false,
  }
}

/** As it will be stored. */
function plain<T extends object>(record: T): T {
  return JSON.parse(JSON.stringify(record))
}
