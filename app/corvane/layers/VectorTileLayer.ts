import MVT from 'ol/format/MVT'
import LayerGroup from 'ol/layer/Group'
import EngineLayer from 'ol/layer/VectorTile'
import type RenderEvent from 'ol/render/Event'
import type RenderFeature from 'ol/render/Feature'
import VectorTileSource from 'ol/source/VectorTile'
import TileGrid from 'ol/tilegrid/TileGrid'
import type EngineTile from 'ol/VectorTile'
import { applyBackground, stylefunction } from 'ol-mapbox-style'
import addToken from '../io/addToken'
import type CorvaneMap from '../map'
import engineProjection from '../map/engineProjection'
import request, { ServiceError } from '../request'
import { addProxy } from '../urlUtils'
import Layer, { createClassName, type LayerOptions, type PrintSource } from './layer'
import requestMissingTiles from './requestMissingTiles'
import TileLoadCounter from './TileLoadCounter'
import loadFontFaces from './vectorTiles/loadFontFaces'
import readStyle, { type StyleJSON, type TileSource, type VectorStyle } from './vectorTiles/readStyle'

export interface VectorTileOptions extends LayerOptions {
  copyright?: string
}

/** Applies opacity to the layer as a whole. The engine would fade each shape, and water would show through the land. */
class OpacityGroup extends LayerGroup {
  override setOpacity(): void {
    this.changed()
  }
}

/** Milliseconds that a server has for a tile. */
const tileTimeout = 20_000

/** A map of vector tiles, drawn in the page according to a style document; sharp at every scale. */
export default class VectorTileLayer extends Layer {
  readonly declaredClass = 'corvane.layers.VectorTileLayer'
  declare url: string
  override readonly engineLayer = new OpacityGroup()
  /** The style document and its URL, once loaded. */
  style: StyleJSON | null = null
  styleUrl: string | null = null

  #sources: VectorTileSource<RenderFeature>[] = []
  /** Coarser tiles that replace missing ones, each requested only once. */
  #coarserTiles = new Map<string, Promise<ArrayBuffer>>()
  #loadCounter = new TileLoadCounter(this, () => this.requestRedraw())

  /** The URL of a style document, or of a service that has one. */
  constructor(url: string, options: VectorTileOptions = {}) {
    super(url, options)
    this.copyright = options.copyright ?? ''
    void this.load(readStyle(url), (style) => this.#applyStyle(style))
  }

  override getNode(): HTMLElement | null {
    return this._getNodes()[0] ?? null
  }

  override refresh(): void {
    this.#coarserTiles.clear()
    for (const source of this.#sources) source.refresh()
  }

  /** Refreshing would remove all tiles, even while the server doesn't respond. */
  protected override requestRedraw(): void {
    for (const layer of this.engineLayer.getLayers().getArray()) requestMissingTiles(layer as EngineLayer)
  }

  override _unsetMap(map: CorvaneMap): void {
    super._unsetMap(map)
    this.#coarserTiles.clear()
    for (const source of this.#sources) source.clear()
  }

  /** A print service can't read a style document that only exists in the page. */
  override _printSource(): PrintSource | null {
    const { styleUrl: url } = this
    return url && /^https?:/i.test(url) ? { url, description: { type: 'VectorTileLayer' } } : null
  }

  async #applyStyle({ url, json, sources, sprite }: VectorStyle): Promise<void> {
    const [firstSource] = sources
    const { tileInfo, fullExtent, initialExtent } = firstSource!
    Object.assign(this, { style: json, styleUrl: url, tileInfo, fullExtent, initialExtent })
    this.spatialReference = tileInfo.spatialReference
    this.copyright ||= [...new Set(sources.map(({ copyright }) => copyright))].filter(Boolean).join('; ')
    const fonts = loadFontFaces(json['font-faces'], url)
    const spriteUrl = sprite && addProxy(addToken(sprite.imageUrl))
    for (const source of sources) {
      const layer = new EngineLayer({
        className: createClassName(),
        // Labels of all vector tile layers make room for each other.
        declutter: 'names',
        source: this.#makeSource(source),
      })
      const resolutions = source.tileInfo.lods.map(({ resolution }) => resolution)
      stylefunction(layer, json, source.id, resolutions, sprite?.icons, spriteUrl ?? undefined, fonts)
      layer.on('prerender', ({ context }) => {
        const element = context instanceof CanvasRenderingContext2D && context.canvas.parentElement
        if (element) element.style.opacity = String(this.opacity)
      })
      this.engineLayer.getLayers().push(layer)
    }
    const bottomLayer = this.engineLayer.getLayers().item(0) as EngineLayer
    await applyBackground(bottomLayer, json)
    const color = bottomLayer.getBackground()
    // If the element itself had this background, images of the map would lack it.
    bottomLayer.setBackground(undefined)
    if (color) bottomLayer.on('prerender', (event) => paintBackground(event, color))
  }

  #makeSource(tileSource: TileSource): VectorTileSource<RenderFeature> {
    const { tileInfo, fullExtent, minLevel, maxLevel, templates } = tileSource
    const { lods, origin, cols, rows } = tileInfo
    const grid = new TileGrid({
      origin: [origin.x, origin.y],
      resolutions: lods.filter(({ level }) => level <= maxLevel).map(({ resolution }) => resolution),
      minZoom: Math.max(0, minLevel - lods[0]!.level),
      tileSize: [cols, rows],
      extent: [fullExtent.xmin, fullExtent.ymin, fullExtent.xmax, fullExtent.ymax],
    })
    const projection = engineProjection(tileInfo.spatialReference)
    const format = new MVT()
    const getUrl = ([z, x, y]: number[]) => {
      const values: Record<string, number> = { z: lods[z!]!.level, x: x!, y: y! }
      return templates[(x! + y!) % templates.length]!.replace(/\{([xyz])\}/g, (_, key) => `${values[key]}`)
    }

    const readTile = async (
      tileCoord: number[],
      response: Promise<ArrayBuffer>,
    ): Promise<RenderFeature[]> => {
      try {
        const extent = grid.getTileCoordExtent(tileCoord)
        return format.readFeatures(await response, {
          extent,
          featureProjection: projection,
        }) as RenderFeature[]
      } catch (error) {
        const [z, x, y] = tileCoord as [number, number, number]
        const isMissing = error instanceof ServiceError && (error.httpCode === 404 || error.code === 404)
        // After a temporary error, request the coarser tile again for the next tile within it.
        if (!isMissing) this.#coarserTiles.delete(getUrl(tileCoord))
        if (!isMissing) throw error
        if (!tileSource.isSparse || z <= grid.getMinZoom()) {
          // Static folders of tiles have no files for empty areas.
          this.#loadCounter.countMissing()
          return []
        }
        const parent = [z - 1, x >> 1, y >> 1]
        const url = getUrl(parent)
        if (!this.#coarserTiles.has(url)) this.#coarserTiles.set(url, fetchTile(url))
        return readTile(parent, this.#coarserTiles.get(url)!)
      }
    }

    const source = new VectorTileSource<RenderFeature>({
      format,
      projection,
      tileGrid: grid,
      wrapX: true,
      tileUrlFunction: getUrl,
      tileLoadFunction: (tile, url) => {
        const vectorTile = tile as EngineTile<RenderFeature>
        readTile(vectorTile.tileCoord, fetchTile(url)).then(
          (features) => vectorTile.setFeatures(features),
          () => vectorTile.onError(),
        )
      },
    })
    this.#loadCounter.watch(source)
    this.#sources.push(source)
    return source
  }
}

function paintBackground(
  { context, frameState }: RenderEvent,
  color: string | ((resolution: number) => string),
) {
  if (!(context instanceof CanvasRenderingContext2D)) return
  const { width, height } = context.canvas
  context.save()
  context.resetTransform()
  context.fillStyle = typeof color === 'string' ? color : color(frameState!.viewState.resolution)
  context.fillRect(0, 0, width, height)
  context.restore()
}

function fetchTile(url: string): Promise<ArrayBuffer> {
  return request<ArrayBuffer>({ url, handleAs: 'arraybuffer', timeout: tileTimeout })
}
