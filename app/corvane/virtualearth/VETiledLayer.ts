import config from '../config'
import type { LayerEvents, LayerOptions, PrintSource } from '../layers/layer'
import TiledMapServiceLayer from '../layers/TiledMapServiceLayer'
import { webMercatorTiles, webMercatorWorld } from '../layers/webMercatorTiles'
import request, { ServiceError } from '../request'
import SpatialReference from '../SpatialReference'

export interface VETiledOptions extends LayerOptions {
  bingMapsKey?: string
  /** The language and region for labels. */
  culture?: string
  mapStyle?: string
  /** The response that another layer of this type was created from, to avoid requesting it again. */
  resourceInfo?: Metadata | string
  showAttribution?: boolean
  copyright?: string
}

interface Metadata {
  statusCode: number
  statusDescription?: string
  errorDetails?: string[]
  authenticationResultCode?: string
  resourceSets?: { resources?: Resource[] }[]
}

interface Resource {
  imageUrl: string
  imageUrlSubdomains?: string[]
  imageryProviders?: object[]
}

type Events = LayerEvents & { 'map-style-change': object }

/** Aerial images and road maps from Bing Maps, whose server provides tile URLs only with a key. */
export default class VETiledLayer extends TiledMapServiceLayer<Events> {
  static readonly MAP_STYLE_AERIAL = 'aerial'
  static readonly MAP_STYLE_AERIAL_WITH_LABELS = 'aerialWithLabels'
  static readonly MAP_STYLE_ROAD = 'road'

  readonly declaredClass = 'corvane.virtualearth.VETiledLayer'
  bingMapsKey: string
  culture: string
  mapStyle?: string
  /** The last response as text. */
  resourceInfo: string | null = null
  tileServers: string[] = []
  readonly hasAttributionData: boolean
  onMapStyleChange = this.hook('map-style-change')
  #controller: AbortController | null = null

  constructor(options: VETiledOptions = {}) {
    super(null, options)
    const { bingMapsKey, culture = 'en-US', mapStyle, resourceInfo, showAttribution = true } = options
    if (!bingMapsKey) {
      const error = new Error('BingMapsKey must be provided.')
      this.onError(error)
      throw error
    }
    this.bingMapsKey = bingMapsKey
    this.culture = culture
    this.mapStyle = mapStyle
    this.hasAttributionData = showAttribution
    this.copyright = options.copyright ?? ''
    this.spatialReference = new SpatialReference(102100)
    this.initialExtent = webMercatorWorld()
    this.fullExtent = webMercatorWorld()
    this.tileInfo = webMercatorTiles(1, 20)
    const cachedMetadata =
      typeof resourceInfo === 'string' ? (JSON.parse(resourceInfo) as Metadata) : resourceInfo
    if (mapStyle)
      void this.load(cachedMetadata ?? this.#requestMetadata(), (metadata) => this.#applyMetadata(metadata))
  }

  setMapStyle(style: string): void {
    this.mapStyle = style
    void this.#reload()
  }

  setCulture(culture: string): void {
    this.culture = culture
    void this.#reload()
  }

  /** The key is used from the next request on. */
  setBingMapsKey(key: string): void {
    this.bingMapsKey = key
  }

  getTileUrl(level: number, row: number, column: number): string {
    return this.fillTemplate(this.#getTemplate(row), level, row, column)
  }

  /** The page can't read the tiles' pixels, and few print services know how the tiles are named. */
  override _printSource(showLabels: boolean): PrintSource | null {
    this.tileTemplate = this.#getTemplate(0) || null
    const source = super._printSource(showLabels)
    return source && { ...source, isRarelySupported: true }
  }

  #getTemplate(row: number): string {
    const template = this.tileServers[row % this.tileServers.length] ?? ''
    const values: Record<string, string> = { culture: this.culture, token: this.bingMapsKey }
    return template.replace(/\{(culture|token)\}/g, (_, name: string) => encodeURIComponent(values[name]!))
  }

  /** The providers of the images. */
  async getAttributionData(): Promise<{ contributors: object[] }> {
    const metadata = this.resourceInfo ? (JSON.parse(this.resourceInfo) as Metadata) : null
    const contributors = metadata && resourceOf(metadata)?.imageryProviders
    if (!this.hasAttributionData || !contributors) throw new Error('Layer does not have attribution data')
    return { contributors }
  }

  #requestMetadata(): Promise<Metadata> {
    this.#controller?.abort()
    const { signal } = (this.#controller = new AbortController())
    const host = config.defaults.bingMapsHost || location.host
    return request<Metadata>({
      url: `${getProtocol()}//${host}/REST/v1/Imagery/Metadata/${this.mapStyle}`,
      content: {
        key: this.bingMapsKey,
        ss: true,
        c: this.culture,
        ...(this.hasAttributionData && { include: 'imageryProviders' }),
      },
      signal,
    })
  }

  async #reload(): Promise<void> {
    if (!this.mapStyle) return
    const response = this.#requestMetadata()
    if (!this.loaded) return this.load(response, (metadata) => this.#applyMetadata(metadata))
    const { signal } = this.#controller!
    try {
      this.#applyMetadata(await response)
    } catch (error) {
      // Keep the old tiles.
      if (!signal.aborted) this.onError(error as Error)
      return
    }
    this.refresh()
    this.onMapStyleChange()
  }

  #applyMetadata(metadata: Metadata): void {
    const { statusCode, statusDescription = '', errorDetails, authenticationResultCode } = metadata
    if (statusCode !== 200)
      throw Object.assign(new ServiceError(statusDescription, statusCode, errorDetails), {
        authenticationResultCode,
      })
    const resource = resourceOf(metadata)
    if (!resource?.imageUrl) throw new Error('Bing Maps did not return any tiles.')
    this.resourceInfo = JSON.stringify(metadata)
    this.tileServers = (resource.imageUrlSubdomains ?? ['']).map((name) =>
      resource.imageUrl.replace('{subdomain}', name).replace(/^http:/, getProtocol()),
    )
    this.copyright ||= '&copy; 2012 Microsoft Corporation and its data suppliers'
  }
}

function resourceOf({ resourceSets }: Metadata): Resource | undefined {
  return resourceSets?.[0]?.resources?.[0]
}

function getProtocol(): string {
  return location.protocol === 'file:' ? 'http:' : location.protocol
}
