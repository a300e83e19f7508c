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

/** What a configuration says of a layer: where it is, and what the web map said of it then. */
interface StoredLayer extends WebMapDetails {
  /** The address of the service, with a slash at its end. */
  baseURL?: string
  layerId?: number | string
}

type Described = Pick<SublayerEntry, 'popupInfo' | 'layerDefinition'> & { title?: string }

/** What the map's web map says of a layer now. Of one that it lists, `usual` holds where it says nothing. */
export function layerDetails(
  map: CorvaneMap | undefined,
  stored: StoredLayer,
  usual: WebMapDetails = {},
): WebMapDetails {
  const { baseURL = '', layerId = '', title, definitionExpression } = stored
  const there = (webMapOf(map)?.operationalLayers ?? []).flatMap((entry) => {
    if (!entry.layerObject) return []
    if (isMapService(entry))
      return isSameAddress(entry.url, baseURL) ? ofSublayer(entry, Number(layerId), usual) : []
    return isSameAddress(entry.url, `${baseURL}${layerId}`) ? { ...usual, ...detailsOf(entry) } : []
  })
  if (!title) return Object.assign({}, ...there)
  // One that was renamed has its filter still; with another one, too, it is another layer of the same address.
  const isRenamed = (details: WebMapDetails) => details.definitionExpression === definitionExpression
  return there.find((details) => details.title === title) ?? there.find(isRenamed) ?? {}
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
