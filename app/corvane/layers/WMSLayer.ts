import type Extent from '../geometry/Extent'
import { load } from '../geometry/projection'
import { standardWkid } from '../geometry/systems'
import type CorvaneMap from '../map'
import request from '../request'
import SpatialReference from '../SpatialReference'
import DynamicMapServiceLayer from './DynamicMapServiceLayer'
import type { LayerOptions, PrintSource } from './layer'
import WMSLayerInfo from './WMSLayerInfo'
import isNorthFirst from './wms/axes'
import { parseCapabilities, type WMSDescription } from './wms/capabilities'
import findLeastDistorted from './wms/findLeastDistorted'
import { decodeXml } from './xml'

type CapabilitiesInfo = Partial<Omit<WMSDescription, 'layerInfos'>> & {
  layerInfos: (WMSLayerInfo | ConstructorParameters<typeof WMSLayerInfo>[0])[]
}

export interface WMSOptions extends LayerOptions {
  /** The service's capabilities, if already known, to avoid requesting them. */
  resourceInfo?: CapabilitiesInfo | null
  /** Used if the capabilities can't be read: a server may deny scripts access to them, but still provide images. */
  storedInfo?: CapabilitiesInfo | null
  /** Names of the layers to draw, bottom first. By default, all layers are drawn in the service's order. */
  visibleLayers?: string[]
  version?: string
  /** "png", "jpg", or a full media type. */
  format?: string
  transparent?: boolean
  copyright?: string
}

/** Layers of a WMS service, drawn as a single image. */
export default class WMSLayer extends DynamicMapServiceLayer {
  readonly declaredClass = 'corvane.layers.WMSLayer'
  override readonly kind = 'wms'
  declare url: string
  description = ''
  version = '1.3.0'
  /** The service's layers, the top one first. */
  layerInfos: WMSLayerInfo[] = []
  /** Names of the layers that are drawn, bottom first. */
  visibleLayers: string[]
  spatialReferences: number[] = []
  getMapURL: string
  getFeatureInfoURL = ''
  imageFormat: string
  imageTransparency: boolean
  maxWidth = 4096
  maxHeight = 4096

  constructor(url: string, options: WMSOptions = {}) {
    super(url, options)
    this.visibleLayers = options.visibleLayers ?? []
    this.getMapURL = url
    this.imageFormat = toMediaType(options.format ?? 'png')
    this.imageTransparency = options.transparent ?? true
    this.copyright = options.copyright ?? ''
    const { resourceInfo, storedInfo, version, visibleLayers } = options
    const loadCapabilities = async () => {
      try {
        return await readCapabilities(url, version)
      } catch (error) {
        if (!storedInfo) throw error
        return storedInfo
      }
    }
    void this.load<CapabilitiesInfo>(resourceInfo ?? loadCapabilities(), (capabilities) => {
      this.version = version ?? capabilities.version ?? this.version
      this.title ??= capabilities.title ?? ''
      this.description = capabilities.description ?? ''
      this.copyright ||= capabilities.copyright ?? ''
      this.getMapURL = capabilities.getMapURL || url
      this.getFeatureInfoURL = capabilities.getFeatureInfoURL ?? ''
      this.maxWidth = capabilities.maxWidth ?? this.maxWidth
      this.maxHeight = capabilities.maxHeight ?? this.maxHeight
      const layerInfos = capabilities.layerInfos.map((info) =>
        info instanceof WMSLayerInfo ? info : new WMSLayerInfo(info),
      )
      this.layerInfos = sortByNames(layerInfos, visibleLayers ?? []).reverse()
      this.spatialReferences = capabilities.spatialReferences?.length
        ? capabilities.spatialReferences
        : [...new Set(this.layerInfos.flatMap((info) => info.spatialReferences))]
      this.fullExtent = this.initialExtent = capabilities.extent ?? null
      this.spatialReference = new SpatialReference(
        this.#supportsWkid(3857) || !this.spatialReferences.length ? 102100 : this.spatialReferences[0]!,
      )
      const isSpecified = visibleLayers || this.visibleLayers.length
      this.visibleLayers = this.#toDrawingOrder(
        isSpecified ? this.visibleLayers : layerInfos.map(({ name }) => name),
      )
    })
  }

  /** Draws only the layers with these names, in their existing order. */
  setVisibleLayers(names: string[]): void {
    this.visibleLayers = this.loaded ? this.#toDrawingOrder(names) : names
    this.refresh()
  }

  #toDrawingOrder(names: string[]): string[] {
    const infos = this.layerInfos.toReversed()
    const named = infos.filter(({ name }) => names.includes(name))
    // Names of groups stand for all their layers, but only if no layers are named: some lists contain both.
    const visible = named.length
      ? named
      : infos.filter(({ groups }) => groups.some((group) => names.includes(group)))
    return visible.map(({ name }) => name)
  }

  getImageUrl(extent: Extent, width: number, height: number, callback: (url: string | null) => void): void {
    const names = this.visibleLayers
    if (!names.length) {
      callback(null)
      return
    }
    const wkid = this.#getServiceWkid(extent.spatialReference)
    const isVersion13 = this.version >= '1.3'
    const { xmin, ymin, xmax, ymax } = extent
    const url = new URL(this.getMapURL, document.baseURI)
    const parameters = {
      SERVICE: 'WMS',
      VERSION: this.version,
      REQUEST: 'GetMap',
      LAYERS: names.join(),
      STYLES: '',
      FORMAT: this.imageFormat,
      TRANSPARENT: this.imageTransparency ? 'TRUE' : 'FALSE',
      WIDTH: String(Math.min(width, this.maxWidth)),
      HEIGHT: String(Math.min(height, this.maxHeight)),
      [isVersion13 ? 'CRS' : 'SRS']: `EPSG:${wkid}`,
      BBOX: (isVersion13 && isNorthFirst(wkid) ? [ymin, xmin, ymax, xmax] : [xmin, ymin, xmax, ymax]).join(),
    }
    for (const [name, value] of Object.entries(parameters)) {
      // Parameter names are case-insensitive, and the URL may already contain some.
      for (const key of [...url.searchParams.keys()])
        if (key.toUpperCase() === name) url.searchParams.delete(key)
      url.searchParams.set(name, value)
    }
    callback(url.href)
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    if (this.#supports(map.spatialReference)) return
    // Until the service's coordinate systems are loaded, use a common one.
    void Promise.allSettled(this.#getCandidateSystems().map((system) => load(system))).then(
      () => this._map === map && this.updateSource(map),
    )
  }

  /** The map's coordinate system if the service supports it, or else the one that distorts images least. */
  protected override getImageReference(map: CorvaneMap): SpatialReference {
    if (this.#supports(map.spatialReference)) return map.spatialReference
    // Maps in web Mercator or degrees can show all of the layer. Others stay in the area that their projection is for.
    const isWorldwide = map.spatialReference.isWebMercator() || map.spatialReference.isGeographic()
    const area = (isWorldwide && this.fullExtent) || map.extent
    const systems = this.#getCandidateSystems()
    return findLeastDistorted(systems, area, map.spatialReference) ?? systems[0]!
  }

  override get hasLegend(): boolean {
    return true
  }

  override _printSource(): PrintSource {
    const { getMapURL, version, imageFormat: format, imageTransparency: transparent, visibleLayers } = this
    const reference = this._map && this.getImageReference(this._map)
    const serviceWkid = reference && this.#getServiceWkid(reference)
    const legends = this.layerInfos.flatMap(({ name, title, legendURL }) =>
      legendURL && visibleLayers.includes(name)
        ? { name, title, url: new URL(legendURL, document.baseURI).href }
        : [],
    )
    return {
      url: getMapURL,
      description: {
        type: 'WMS',
        version,
        format,
        transparent,
        visibleLayers,
        legends,
        ...(serviceWkid && {
          reference: {
            wkid: standardWkid(reference) ?? serviceWkid,
            name: serviceWkid,
            isNorthFirst: isNorthFirst(serviceWkid),
          },
        }),
      },
    }
  }

  #supports(reference: SpatialReference): boolean {
    const wkid = standardWkid(reference)
    return !this.spatialReferences.length || (!!wkid && this.#supportsWkid(wkid))
  }

  /**
   * The common coordinate systems, and the first 50 of the service. Some services list thousands, but those support the
   * map's own system.
   */
  #getCandidateSystems(): SpatialReference[] {
    const common = [3857, 4326].filter((wkid) => this.#supportsWkid(wkid))
    return [...common, ...this.spatialReferences.slice(0, 50)].map((wkid) => new SpatialReference(wkid))
  }

  #supportsWkid(wkid: number): boolean {
    return this.spatialReferences.some((other) => standardWkid({ wkid: other }) === wkid)
  }

  /** The ID that the service uses for a coordinate system: some only know an older one for web Mercator. */
  #getServiceWkid(reference: SpatialReference): number {
    const wkid = standardWkid(reference) ?? 3857
    const { spatialReferences } = this
    return spatialReferences.includes(wkid)
      ? wkid
      : (spatialReferences.find((other) => standardWkid({ wkid: other }) === wkid) ?? wkid)
  }
}

/** Sorts the named layers into the order of `names`. All other layers keep their positions. */
function sortByNames(layerInfos: WMSLayerInfo[], names: string[]): WMSLayerInfo[] {
  const sorted = names.flatMap((name) => layerInfos.find((info) => info.name === name) ?? [])
  const namedInfos = new Set(sorted)
  return layerInfos.map((info) => (namedInfos.has(info) ? sorted.shift()! : info))
}

async function readCapabilities(url: string, version?: string): Promise<WMSDescription> {
  const content = { SERVICE: 'WMS', REQUEST: 'GetCapabilities', VERSION: version }
  return parseCapabilities(decodeXml(await request<ArrayBuffer>({ url, content, handleAs: 'arraybuffer' })))
}

function toMediaType(format: string): string {
  if (format.includes('/')) return format
  return `image/${{ jpg: 'jpeg', png8: 'png', png24: 'png', png32: 'png' }[format] ?? format}`
}
