import PopupTemplate from 'corvane/controls/PopupTemplate'
import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type { LayerRecord } from '../InfoSummaryConfig'
import { getOwnRenderer } from '../js/drawConfigured'
import findSource from '../js/findSource'

/** A layer that can be listed, with the record to save for it. */
export interface LayerOption {
  title: string
  /** The layer in the map's layer model. */
  info: LayerInfo
  layer: Omit<LayerRecord, 'layer' | 'label' | 'refresh' | 'symbolData'>
  /** Whether the layer can also be drawn with other symbols. */
  supportsDynamic: boolean
  isCollection: boolean
}

interface LayerOptions {
  options: LayerOption[]
  /** The titles of services that have grouped layers. These can't be listed. */
  unsupported: string[]
}

/** Finds the layers that the panel can list: the map's layers from top to bottom, then sublayers. */
export default async function loadLayerOptions(model: LayerInfos): Promise<LayerOptions> {
  const topLayers: Promise<LayerOption | null>[] = []
  const sublayers: Promise<LayerOption | null>[] = []
  const unsupported: string[] = []
  for (const info of model._layerInfos) {
    const { newSubLayers } = info
    if (!newSubLayers.length) topLayers.unshift(createOption(model, info))
    else if (newSubLayers.some((child) => child.newSubLayers.length)) unsupported.push(info.title ?? '')
    else sublayers.push(...newSubLayers.map((child) => createOption(model, child, info)))
  }
  const options = await Promise.all([...topLayers, ...sublayers])
  return { options: options.filter((option) => option !== null), unsupported }
}

async function createOption(
  model: LayerInfos,
  info: LayerInfo,
  parent?: LayerInfo,
): Promise<LayerOption | null> {
  const { id, title = id } = info
  const entry = (parent ?? info).originOperLayer
  const ids = { id, parentLayerID: parent?.id, itemId: entry.itemId }
  const source = findSource(model, { ...ids, layer: title, label: title })
  if (!source) return null
  if (source.type !== 'Sublayer') {
    const { geometryType, url } = source.layer
    // The panel may be open now, and draw the layer with other symbols.
    const renderer = getOwnRenderer(source.layer)
    const isCollection = source.type === 'Feature Collection'
    const layer = toPlainRecord({ url: url ?? undefined, ...ids, geometryType, renderer: renderer?.toJson() })
    return { title, info: source.info, layer, supportsDynamic: !isCollection, isCollection }
  }
  const { url, subLayerId, layer: service } = source
  // If its description can't be loaded, the layer can still be listed, but not drawn.
  const definition = await info.originOperLayer.mapService?.layerInfo._getSublayerDefinition(subLayerId)
  const { geometryType, drawingInfo, fields } = (definition ?? {}) as LayerDefinitionJSON
  const template = service.infoTemplates?.[subLayerId]?.infoTemplate
  const layer = toPlainRecord({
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

/** Converts a record to the form in which it will be stored. */
function toPlainRecord<T extends object>(record: T): T {
  return JSON.parse(JSON.stringify(record))
}
