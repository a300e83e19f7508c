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
interface Known {
  key: string
  asked: Promise<ServiceLegend[]> | null
  legend: ServiceLegend[] | null
  isCurrent: boolean
}

const known = new WeakMap<Layer, Known>()

/**
 * The service's legend for a layer. All callers share one request. After a failure, the next call tries again. With
 * `isImpatient`, a call doesn't wait for a pending request, but starts over.
 */
export function readServiceLegend(layer: Layer, isImpatient = false): Promise<ServiceLegend[]> {
  const parameters = parametersOf(layer)
  const key = JSON.stringify(parameters)
  const former = known.get(layer)
  const isWaste = isImpatient && !former?.isCurrent
  if (former?.asked && former.key === key && !isWaste) return former.asked
  const asked = ask(layer, parameters)
  const entry: Known = { key, asked, legend: former?.legend ?? null, isCurrent: false }
  known.set(layer, entry)
  asked.then(
    (legend) => Object.assign(entry, { legend, isCurrent: true }),
    () => {
      entry.asked = null
    },
  )
  return asked
}

/** The last legend that has loaded. `isCurrent` tells whether the layer is still drawn that way. */
export function serviceLegendOf(layer: Layer): { legend: ServiceLegend[]; isCurrent: boolean } | null {
  const entry = known.get(layer)
  if (!entry?.legend) return null
  const isCurrent = entry.isCurrent && entry.key === JSON.stringify(parametersOf(layer))
  return { legend: entry.legend, isCurrent }
}

/** The URL of an entry's image. */
export function legendPicture(entry: LegendEntry, layer: Layer, layerId: number): string {
  const { url = '', imageData, contentType = 'image/png' } = entry
  if (imageData) return `data:${contentType};base64,${imageData}`
  return /^(http|data:)/i.test(url) ? url : appendPath(layer.url!, `${layerId}/images/${url}`)
}

async function ask(layer: Layer, parameters: object): Promise<ServiceLegend[]> {
  const utility = config.defaults.legendService
  const { version = 0 } = layer as { version?: number }
  // The first servers only provide legends through a separate service.
  const isOld = !!utility && version > 0 && version < 10.01
  const url = isOld
    ? withParameters(utility, { soapUrl: layer.url!.replace(/\/rest(?=\/)/i, ''), returnbytes: true })
    : appendPath(layer.url!, 'legend')
  const content = isOld ? { f: 'json' } : { f: 'json', ...parameters }
  const answer = await request<{ layers?: ServiceLegend[] }>({ url, content }).catch(async (error) => {
    if (!isOfMissing(error)) throw error
    const { default: drawnLegend } = await import('../controls/legend/drawnLegend')
    return { layers: await drawnLegend(layer.url!).catch(() => undefined) }
  })
  if (Array.isArray(answer?.layers)) return answer.layers
  console.error(`Legend could not get generated for ${withoutQuery(layer.url)}: ${JSON.stringify(answer)}`)
  return []
}

/** Old servers, and those of other vendors, may not have this URL. */
function isOfMissing(error: unknown): boolean {
  return error instanceof ServiceError && (error.code === 400 || error.code === 404)
}

/** The settings that override how the service draws the layer. */
function parametersOf(layer: Layer): { dynamicLayers?: string; bandIds?: string; renderingRule?: string } {
  const { layerDrawingOptions, dynamicLayerInfos } = layer as OrluneDynamicMapServiceLayer
  if (dynamicLayerInfos || layerDrawingOptions?.some(Boolean))
    return { dynamicLayers: JSON.stringify(dynamicLayers(layer as OrluneDynamicMapServiceLayer)) }
  const { _params, rasterFunctionInfos } = layer as {
    _params?: { bandIds?: string; renderingRule?: string }
    rasterFunctionInfos?: { name: string }[]
  }
  const none = rasterFunctionInfos?.find(({ name }) => name.toLowerCase() === 'none')?.name
  const renderingRule = _params?.renderingRule ?? (none && JSON.stringify({ rasterFunction: none }))
  return { ...(_params?.bandIds && { bandIds: _params.bandIds }), ...(renderingRule && { renderingRule }) }
}

function dynamicLayers(layer: OrluneDynamicMapServiceLayer) {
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
