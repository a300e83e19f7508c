import withTimeout from 'toolkit/withTimeout'
import addressWithToken from '../../../io/addressWithToken'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type Layer from '../../../layers/layer'
import {
  legendPicture,
  readServiceLegend,
  type ServiceLegend,
  serviceLegendOf,
} from '../../../layers/serviceLegend'
import type MapSymbol from '../../../symbols/MapSymbol'
import PictureMarkerSymbol from '../../../symbols/PictureMarkerSymbol'
import { isSameAddress } from '../../../urlUtils'
import type { SymbolRenderer } from '../../legend/classRows'

/** Symbols by the renderer's value. The key `undefined` has the symbol of a legend entry without values. */
type Pictures = Map<string | undefined, PictureMarkerSymbol>

/** Milliseconds to wait for the service before the layer's own symbols are shown. */
const patience = 2000
/** Earlier services don't say which values a symbol stands for. */
const firstVersion = 10.1
const defaultSize = 15

/**
 * The symbols for layers that draw only their selected features. They come from the map service that draws the others,
 * so that a picker looks like the map.
 */
export default class ServicePictures {
  #known = new Map<FeatureLayer, Pictures>()
  #asked = new Set<FeatureLayer>()
  #loading = new Set<FeatureLayer>()

  constructor(private onChange: () => void) {}

  /** Loads the legends that aren't known yet. Each service is queried only once. */
  read(layers: FeatureLayer[]): void {
    for (const layer of layers) {
      const service = this.#asked.has(layer) ? null : serviceOf(layer)
      if (!service) continue
      this.#asked.add(layer)
      const take = (legends: ServiceLegend[]) => this.#known.set(layer, picturesOf(legends, service, layer))
      const known = serviceLegendOf(service)
      if (known?.isCurrent) take(known.legend)
      else void this.#ask(layer, readServiceLegend(service).then(take))
    }
  }

  isLoading(layer: FeatureLayer): boolean {
    return this.#loading.has(layer)
  }

  /** The service's image for a symbol of the layer's renderer. */
  pictureOf(layer: FeatureLayer, symbol: MapSymbol | null): PictureMarkerSymbol | undefined {
    const pictures = this.#known.get(layer)
    const renderer = layer.renderer as SymbolRenderer | null
    if (!pictures || !renderer || !symbol) return undefined
    if (renderer.type === 'simple') return pictures.get(undefined)
    if (renderer.type === 'uniqueValue') {
      const info = renderer.infos.find((info) => info.symbol === symbol)
      return info && pictures.get(String(info.value))
    }
    const info = renderer.infos?.find((info) => info.symbol === symbol)
    return info && pictures.get(String(info.maxValue))
  }

  async #ask(layer: FeatureLayer, answer: Promise<unknown>): Promise<void> {
    this.#loading.add(layer)
    // After a failure, the layer keeps its own symbols.
    const ended = answer.catch(() => {})
    await withTimeout(patience, ended).catch(() => {})
    this.#loading.delete(layer)
    this.onChange()
    await ended
    this.onChange()
  }
}

/** The service on the same map that draws all of a layer's features. */
function serviceOf(layer: FeatureLayer): Layer | undefined {
  const map = layer.getMap()
  if (!layer._isSelOnly || !map || !layer.url) return undefined
  const { url: address } = layer
  return map.layerIds
    .map((id) => map.getLayer(id))
    .find((candidate): candidate is Layer => {
      const { loaded, url, kind, version = 0 } = candidate as Layer & { version?: number }
      return (
        loaded && !!url && kind === 'mapService' && version >= firstVersion && isSameService(url, address)
      )
    })
}

/** A service has one URL for its images, and one for its features. */
function isSameService(a: string, b: string): boolean {
  const [one, other] = [a, b].map((url) => url.replace(/\/(Map|Feature)Server.*$/i, ''))
  return isSameAddress(one, other)
}

function picturesOf(legends: ServiceLegend[], service: Layer, { layerId }: FeatureLayer): Pictures {
  const { legend = [] } = legends.find((legend) => legend.layerId === layerId) ?? {}
  const pictures: Pictures = new Map()
  for (const entry of legend) {
    const { width = defaultSize, height = defaultSize, values } = entry
    const url = addressWithToken(legendPicture(entry, service, layerId!))
    const picture = new PictureMarkerSymbol(url, width, height)
    for (const value of values?.length ? values : [undefined])
      pictures.set(value === undefined ? undefined : String(value), picture)
  }
  return pictures
}
