import type { PopupInfo } from 'corvane/controls/popup/PopupInfo'
import type CorvaneMap from 'corvane/map'
import type { OperationalLayerEntry, SublayerEntry, WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import { isSameAddress } from 'corvane/urlUtils'

/** What a web map says of a layer or table. */
export interface WebMapDetails {
  title?: string
  popupInfo?: PopupInfo
  definitionExpression?: string
  renderer?: RendererJSON
}

type Described = Pick<SublayerEntry, 'popupInfo' | 'layerDefinition'> & { title?: string }

/**
 * What the map's web map says of a layer, named by its service's address and its id there. Of one that it lists,
 * `usual` holds where it says nothing.
 */
export function layerDetails(
  map: CorvaneMap | undefined,
  baseURL = '',
  layerId: number | string = '',
  usual: WebMapDetails = {},
): WebMapDetails {
  const details: WebMapDetails = {}
  for (const entry of webMapOf(map)?.operationalLayers ?? []) {
    if (!entry.layerObject) continue
    if (isMapService(entry)) {
      if (isSameAddress(entry.url, baseURL)) Object.assign(details, ofSublayer(entry, Number(layerId), usual))
    } else if (isSameAddress(entry.url, `${baseURL}${layerId}`))
      Object.assign(details, usual, detailsOf(entry))
  }
  return details
}

/** The same of a table. */
export function tableDetails(map: CorvaneMap, baseURL = '', layerId: number | string = ''): WebMapDetails {
  const entries = (webMapOf(map)?.tables ?? []) as OperationalLayerEntry[]
  const own = entries.filter(({ url }) => isSameAddress(url, `${baseURL}${layerId}`))
  return Object.assign({}, ...own.map(detailsOf))
}

function webMapOf(map?: CorvaneMap): WebMapJSON | undefined {
  return map?.itemInfo?.itemData as WebMapJSON | undefined
}

function isMapService({ layerType }: OperationalLayerEntry): boolean {
  return layerType === 'OrluneMapServiceLayer' || layerType === 'OrluneTiledMapServiceLayer'
}

function ofSublayer(
  { resourceInfo, layers = [] }: OperationalLayerEntry,
  id: number,
  usual: WebMapDetails,
): WebMapDetails {
  const described = (resourceInfo as { layers?: SublayerEntry[] } | undefined)?.layers ?? []
  const own = layers.find((layer) => layer.id === id)
  const title = own?.name || described.find((layer) => layer.id === id)?.name
  return { ...(own && usual), ...detailsOf({ ...own, title }) }
}

/** Only what is there: it is laid over what a configuration has. */
function detailsOf({ title, popupInfo, layerDefinition }: Described): WebMapDetails {
  const { definitionExpression, drawingInfo } = layerDefinition ?? {}
  return {
    ...(title && { title }),
    ...(popupInfo && { popupInfo }),
    ...(definitionExpression && { definitionExpression }),
    ...(drawingInfo?.renderer && { renderer: drawingInfo.renderer }),
  }
}
