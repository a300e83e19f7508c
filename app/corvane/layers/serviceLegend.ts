import config from '../config'
import { withParameters } from '../io/parameters'
import request, { ServiceError } from '../request'
import { appendPath, withoutQuery } from '../urlUtils'
import type DynamicLayerInfo from './DynamicLayerInfo'
import type Layer from './layer'
import type OrluneDynamicMapServiceLayer from './OrluneDynamicMapServiceLayer'

export interface LegendEntry {
  label: string
  /** A full URL, or the name of the image in the sublayer's `images` folder. */
  url?: string
  imageData?: string
  contentType?: string
  width?: number
  height?: number
  /** The renderer's values that have this symbol. The default symbol has none. */
  values?: unknown[]
}

/** A service's legend for one of its layers. */
export interface ServiceLegend {
  layerId: number
  layerName?: string
  layerType?: string
  legendType?: string
  minScale?: number
  maxScale?: number
  legend?: LegendEntry[]
}

/** The latest request for a layer's legend, and the previous legend until it ends. */
interface LegendRequest {
  key: string
  response: Promise<ServiceLegend[]> | null
  legend: ServiceLegend[] | null
  isCurrent: boolean
}

const legendRequests = new WeakMap<Layer, LegendRequest>()

/**
 * The service's legend for a layer. All callers share one request. After a failure, the next call tries again. With
 * `skipPending`, a call doesn't wait for a pending request, but starts over.
 */
export function readServiceLegend(layer: Layer, skipPending = false): Promise<ServiceLegend[]> {
  const parameters = getParameters(layer)
  const key = JSON.stringify(parameters)
  const previous = legendRequests.get(layer)
  const isObsolete = skipPending && !previous?.isCurrent
  if (previous?.response && previous.key === key && !isObsolete) return previous.response
  const response = requestLegend(layer, parameters)
  const entry: LegendRequest = { key, response, legend: previous?.legend ?? null, isCurrent: false }
  legendRequests.set(layer, entry)
  response.then(
    (legend) => Object.assign(entry, { legend, isCurrent: true }),
    () => {
      entry.response = null
    },
  )
  return response
}

/** The last legend that has loaded. `isCurrent` tells whether the layer is still drawn that way. */
export function getCachedLegend(layer: Layer): { legend: ServiceLegend[]; isCurrent: boolean } | null {
  const entry = legendRequests.get(layer)
  if (!entry?.legend) return null
  const isCurrent = entry.isCurrent && entry.key === JSON.stringify(getParameters(layer))
  return { legend: entry.legend, isCurrent }
}

export function getLegendImageUrl(entry: LegendEntry, layer: Layer, layerId: number): string {
  const { url = '', imageData, contentType = 'image/png' } = entry
  if (imageData) return `data:${contentType};base64,${imageData}`
  return /^(http|data:)/i.test(url) ? url : appendPath(layer.url!, `${layerId}/images/${url}`)
}

async function requestLegend(layer: Layer, parameters: object): Promise<ServiceLegend[]> {
  const serviceUrl = config.defaults.legendService
  const { version = 0 } = layer as { version?: number }
  // The first servers only provide legends through a separate service.
  const isOld = !!serviceUrl && version > 0 && version < 10.01
  const url = isOld
    ? withParameters(serviceUrl, { soapUrl: layer.url!.replace(/\/rest(?=\/)/i, ''), returnbytes: true })
    : appendPath(layer.url!, 'legend')
  const content = isOld ? { f: 'json' } : { f: 'json', ...parameters }
  const response = await request<{ layers?: ServiceLegend[] }>({ url, content }).catch(async (error) => {
    if (!isNotFound(error)) throw error
    const { default: createLegend } = await import('../controls/legend/createLegend')
    return { layers: await createLegend(layer.url!).catch(() => undefined) }
  })
  if (Array.isArray(response?.layers)) return response.layers
  console.error(`Legend could not get generated for ${withoutQuery(layer.url)}: ${JSON.stringify(response)}`)
  return []
}

/** Old servers, and those of other vendors, may not have this URL. */
function isNotFound(error: unknown): boolean {
  return error instanceof ServiceError && (error.code === 400 || error.code === 404)
}

/** The settings that override how the service draws the layer. */
function getParameters(layer: Layer): { dynamicLayers?: string; bandIds?: string; renderingRule?: string } {
  const { layerDrawingOptions, dynamicLayerInfos } = layer as OrluneDynamicMapServiceLayer
  if (dynamicLayerInfos || layerDrawingOptions?.some(Boolean))
    return { dynamicLayers: JSON.stringify(describeDynamicLayers(layer as OrluneDynamicMapServiceLayer)) }
  const { _params, rasterFunctionInfos } = layer as {
    _params?: { bandIds?: string; renderingRule?: string }
    rasterFunctionInfos?: { name: string }[]
  }
  const noneFunction = rasterFunctionInfos?.find(({ name }) => name.toLowerCase() === 'none')?.name
  const renderingRule =
    _params?.renderingRule ?? (noneFunction && JSON.stringify({ rasterFunction: noneFunction }))
  return { ...(_params?.bandIds && { bandIds: _params.bandIds }), ...(renderingRule && { renderingRule }) }
}

function describeDynamicLayers(layer: OrluneDynamicMapServiceLayer) {
  const { dynamicLayerInfos, layerInfos, layerDrawingOptions } = layer
  const definitions = layer.layerDefinitions as Record<number, string> | null
  return (dynamicLayerInfos ?? layerInfos).map((info) => ({
    id: info.id,
    source: 'source' in info ? (info as DynamicLayerInfo).source.toJson() : undefined,
    definitionExpression: definitions?.[info.id] || undefined,
    drawingInfo: layerDrawingOptions?.[info.id]?.toJson(),
    minScale: info.minScale || 0,
    maxScale: info.maxScale || 0,
  }))
}
