import withTimeout from 'toolkit/withTimeout'
import addToken from '../../../io/addToken'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type Layer from '../../../layers/layer'
import {
  getCachedLegend,
  getLegendImageUrl,
  readServiceLegend,
  type ServiceLegend,
} from '../../../layers/serviceLegend'
import type MapSymbol from '../../../symbols/MapSymbol'
import PictureMarkerSymbol from '../../../symbols/PictureMarkerSymbol'
import { isSameUrl } from '../../../urlUtils'
import type { SymbolRenderer } from '../../legend/createClassRows'

/** Symbols by the renderer's value. The key `undefined` has the symbol of a legend entry without values. */
type Symbols = Map<string | undefined, PictureMarkerSymbol>

/** Milliseconds to wait for the service before the layer's own symbols are shown. */
const timeout = 2000
/** Earlier services don't say which values a symbol stands for. */
const minVersion = 10.1
const defaultSize = 15

/**
 * The symbols for layers that draw only their selected features. They come from the map service that draws the others,
 * so that a picker looks like the map.
 */
export default class ServiceSymbols {
  #symbols = new Map<FeatureLayer, Symbols>()
  #requestedLayers = new Set<FeatureLayer>()
  #loadingLayers = new Set<FeatureLayer>()

  constructor(private onChange: () => void) {}

  /** Loads the legends that aren't known yet. Each service is queried only once. */
  load(layers: FeatureLayer[]): void {
    for (const layer of layers) {
      const service = this.#requestedLayers.has(layer) ? null : findService(layer)
      if (!service) continue
      this.#requestedLayers.add(layer)
      const storeSymbols = (legends: ServiceLegend[]) =>
        this.#symbols.set(layer, createSymbols(legends, service, layer))
      const cached = getCachedLegend(service)
      if (cached?.isCurrent) storeSymbols(cached.legend)
      else void this.#awaitLegend(layer, readServiceLegend(service).then(storeSymbols))
    }
  }

  isLoading(layer: FeatureLayer): boolean {
    return this.#loadingLayers.has(layer)
  }

  /** The service's image for a symbol of the layer's renderer. */
  getSymbol(layer: FeatureLayer, symbol: MapSymbol | null): PictureMarkerSymbol | undefined {
    const symbols = this.#symbols.get(layer)
    const renderer = layer.renderer as SymbolRenderer | null
    if (!symbols || !renderer || !symbol) return undefined
    if (renderer.type === 'simple') return symbols.get(undefined)
    if (renderer.type === 'uniqueValue') {
      const info = renderer.infos.find((info) => info.symbol === symbol)
      return info && symbols.get(String(info.value))
    }
    const info = renderer.infos?.find((info) => info.symbol === symbol)
    return info && symbols.get(String(info.maxValue))
  }

  async #awaitLegend(layer: FeatureLayer, response: Promise<unknown>): Promise<void> {
    this.#loadingLayers.add(layer)
    // After a failure, the layer keeps its own symbols.
    const settled = response.catch(() => {})
    await withTimeout(timeout, settled).catch(() => {})
    this.#loadingLayers.delete(layer)
    this.onChange()
    await settled
    this.onChange()
  }
}

/** The service on the same map that draws all of a layer's features. */
function findService(layer: FeatureLayer): Layer | undefined {
  const map = layer.getMap()
  if (!layer._isSelOnly || !map || !layer.url) return undefined
  const { url: layerUrl } = layer
  return map.layerIds
    .map((id) => map.getLayer(id))
    .find((candidate): candidate is Layer => {
      const { loaded, url, kind, version = 0 } = candidate as Layer & { version?: number }
      return loaded && !!url && kind === 'mapService' && version >= minVersion && isSameService(url, layerUrl)
    })
}

/** A service has one URL for its images, and one for its features. */
function isSameService(a: string, b: string): boolean {
  const [one, other] = [a, b].map((url) => url.replace(/\/(Map|Feature)Server.*$/i, ''))
  return isSameUrl(one, other)
}

function createSymbols(legends: ServiceLegend[], service: Layer, { layerId }: FeatureLayer): Symbols {
  const { legend = [] } = legends.find((legend) => legend.layerId === layerId) ?? {}
  const symbols: Symbols = new Map()
  for (const entry of legend) {
    const { width = defaultSize, height = defaultSize, values } = entry
    const url = addToken(getLegendImageUrl(entry, service, layerId!))
    const symbol = new PictureMarkerSymbol(url, width, height)
    for (const value of values?.length ? values : [undefined])
      symbols.set(value === undefined ? undefined : String(value), symbol)
  }
  return symbols
}
