import PopupTemplate from '../../controls/PopupTemplate'
import type { PopupInfo } from '../../controls/popup/PopupInfo'
import Extent from '../../geometry/Extent'
import FeatureLayer from '../../layers/FeatureLayer'
import { readDefinition } from '../../layers/features/description'
import readRenderer from '../../layers/features/readRenderer'
import type Layer from '../../layers/layer'
import { readMapService } from '../../layers/mapService'
import type { InfoTemplates } from '../../layers/OrluneDynamicMapServiceLayer'
import type { WMSOptions } from '../../layers/WMSLayer'
import withLayerFieldNames from '../../layers/withLayerFieldNames'
import loadLayerClass, { getLayerType } from './loadLayerClass'
import type { CollectionLayerEntry, DrawingSettings, OperationalLayerEntry } from './WebMap'

interface WMSEntry {
  title?: string
  version?: string
  layers?: { name: string; title?: string; legendURL?: string; queryable?: boolean }[]
  mapUrl?: string
  featureInfoUrl?: string
  spatialReferences?: number[]
  /** The southwest and northeast corners, in degrees. */
  extent?: number[][]
}

/** Reads the data of an item, for layers that a web map only refers to by ID. */
export type ReadItem = (id: string) => Promise<{ itemData: unknown }>

/** Replaces the groups of newer web maps with their layers, which take on the group's visibility and opacity. */
export function withoutGroups(entries: OperationalLayerEntry[]): OperationalLayerEntry[] {
  return entries.flatMap((entry): OperationalLayerEntry[] => {
    if (entry.layerType !== 'GroupLayer') return [entry]
    return withoutGroups((entry.layers ?? []) as unknown as OperationalLayerEntry[]).map((child) => ({
      ...child,
      visibility: (entry.visibility ?? true) && (child.visibility ?? true),
      opacity: (entry.opacity ?? 1) * (child.opacity ?? 1),
    }))
  })
}

/** Creates the layers for an entry of a web map, with its settings. */
export default async function createLayers(
  entry: OperationalLayerEntry,
  readItem: ReadItem,
): Promise<Layer[]> {
  if (!entry.url && !entry.styleUrl && !entry.featureCollection && entry.itemId) {
    const { itemData } = await readItem(entry.itemId)
    entry.featureCollection = itemData as OperationalLayerEntry['featureCollection']
  }
  if (entry.featureCollection) return createCollectionLayers(entry, entry.featureCollection.layers ?? [])
  const kind = getLayerType(entry)
  const layer = await createLayer(entry, kind)
  entry.title ||= layer.name || getServiceName(entry.url) || entry.id
  layer.title = entry.title
  entry.layerObject = layer
  return [layer]
}

/** "Parks" for ".../services/Town/Parks/MapServer". */
function getServiceName(url = ''): string | undefined {
  return /([^/]+)\/\w+Server(?![^/?])/.exec(url)?.[1]
}

function createCollectionLayers(entry: OperationalLayerEntry, layers: CollectionLayerEntry[]): Layer[] {
  return layers.map((sublayer, index) => {
    Object.assign(sublayer, withLayerFieldNames(sublayer, sublayer.layerDefinition?.fields))
    sublayer.id ||= `${entry.id}_${index}`
    const isVisible = (entry.visibility ?? true) && (sublayer.visibility ?? true)
    const layer = new FeatureLayer(sublayer, {
      id: sublayer.id,
      visible: isVisible,
      opacity: (entry.opacity ?? 1) * (sublayer.opacity ?? 1),
      infoTemplate: createPopupTemplate(sublayer),
    })
    layer.title = sublayer.title || sublayer.layerDefinition?.name || entry.title
    sublayer.layerObject = layer
    return layer
  })
}

async function createLayer(entry: OperationalLayerEntry, kind: string): Promise<Layer> {
  const { url = '' } = entry
  if (/FeatureLayer$/.test(kind)) return createFeatureLayer(entry, url)
  if (/MapServiceLayer$/.test(kind)) return createMapServiceLayer(entry, url, kind)
  const LayerClass = await loadLayerClass(kind)
  const { visibleLayers: stored, layers, ...rest } = entry
  // Web maps store the layers of a WMS in order. Older ones don't say which are visible, so show all of them.
  const names = kind === 'WMS' && layers?.length ? layers.map(({ name }) => name) : undefined
  const visibleLayers = stored ?? names
  // Each type of layer reads the entry's other settings itself.
  const options = {
    ...rest,
    ...getCommonOptions(entry),
    // If the entry doesn't mention pop-ups, the layer type's default applies.
    ...((entry.popupInfo || entry.disablePopup) && { infoTemplate: createPopupTemplate(entry) }),
  }
  return new LayerClass(entry.styleUrl ?? entry.templateUrl ?? url, {
    ...options,
    ...(visibleLayers && { visibleLayers }),
    resourceInfo: undefined,
    ...(kind === 'WMS' && { storedInfo: getStoredInfo(entry) }),
  })
}

/** A WMS's description from the web map; undefined if that doesn't list the layers. */
function getStoredInfo(entry: OperationalLayerEntry): WMSOptions['storedInfo'] {
  const { title, version, layers, mapUrl, featureInfoUrl, spatialReferences, extent } = entry as WMSEntry
  if (!layers?.length) return
  const [[west, south] = [], [east, north] = []] = extent ?? []
  return {
    title,
    version,
    spatialReferences,
    getMapURL: mapUrl,
    getFeatureInfoURL: featureInfoUrl,
    layerInfos: layers,
    extent: north === undefined ? null : new Extent(west!, south!, east!, north, { wkid: 4326 }),
  }
}

async function createFeatureLayer(entry: OperationalLayerEntry, url: string): Promise<Layer> {
  const resourceInfo = await readDefinition(url)
  Object.assign(entry, withLayerFieldNames(entry, resourceInfo.fields), { resourceInfo })
  const { definitionExpression, drawingInfo } = entry.layerDefinition ?? {}
  const layer = new FeatureLayer(url, {
    ...getCommonOptions(entry),
    resourceInfo,
    mode: entry.mode ?? FeatureLayer.MODE_ONDEMAND,
    definitionExpression,
    infoTemplate: createPopupTemplate(entry),
    useMapTime: entry.timeAnimation,
    labelingInfo: drawingInfo?.labelingInfo,
    showLabels: drawingInfo?.showLabels,
  })
  if (drawingInfo?.renderer) layer.setRenderer(readRenderer(drawingInfo.renderer, resourceInfo.geometryType))
  return layer
}

async function createMapServiceLayer(
  entry: OperationalLayerEntry,
  url: string,
  kind: string,
): Promise<Layer> {
  const resourceInfo = await readMapService(url)
  entry.resourceInfo = resourceInfo
  const isTiled =
    resourceInfo.singleFusedMapCache && !entry.visibleLayers && kind !== 'OrluneDynamicMapServiceLayer'
  const infoTemplates = createSublayerTemplates(entry)
  if (isTiled || kind === 'OrluneTiledMapServiceLayer') {
    const { default: TiledLayer } = await import('../../layers/OrluneTiledMapServiceLayer')
    const layer = new TiledLayer(url, { ...getCommonOptions(entry), resourceInfo })
    layer.setInfoTemplates(infoTemplates)
    return layer
  }
  const { default: DynamicLayer } = await import('../../layers/OrluneDynamicMapServiceLayer')
  const layer = new DynamicLayer(url, {
    ...getCommonOptions(entry),
    resourceInfo,
    infoTemplates,
    useMapTime: entry.timeAnimation,
  })
  if (entry.visibleLayers) layer.setVisibleLayers(entry.visibleLayers, true)
  const definitions = (entry.layers ?? []).flatMap(({ id, layerDefinition }) =>
    layerDefinition?.definitionExpression ? [[id, layerDefinition.definitionExpression] as const] : [],
  )
  if (definitions.length) layer.setLayerDefinitions(Object.fromEntries(definitions), true)
  return layer
}

function createSublayerTemplates({ layers = [], disablePopup }: OperationalLayerEntry): InfoTemplates | null {
  const templates: InfoTemplates = {}
  for (const sublayer of disablePopup ? [] : layers) {
    const infoTemplate = createPopupTemplate(sublayer)
    if (infoTemplate) templates[sublayer.id] = { infoTemplate, layerUrl: sublayer.layerUrl ?? null }
  }
  return Object.keys(templates).length ? templates : null
}

function createPopupTemplate(entry: {
  popupInfo?: PopupInfo | null
  disablePopup?: boolean
}): PopupTemplate | null {
  return entry.popupInfo && !entry.disablePopup ? new PopupTemplate(entry.popupInfo) : null
}

function getCommonOptions(entry: OperationalLayerEntry) {
  const { id, visibility, opacity, refreshInterval, layerDefinition } = entry
  const range: DrawingSettings = entry.minScale || entry.maxScale ? entry : (layerDefinition ?? {})
  return {
    id,
    visible: visibility ?? true,
    opacity: opacity ?? 1,
    refreshInterval,
    minScale: range.minScale,
    maxScale: range.maxScale,
  }
}
