import type ImageTile from 'ol/ImageTile'
import TileLayer from 'ol/layer/Tile'
import TileImage from 'ol/source/TileImage'
import TileGrid from 'ol/tilegrid/TileGrid'
import tileUrl from 'rules/places/tileUrl'
import config from '../config'
import { withParameters } from '../io/parameters'
import type CorvaneMap from '../map'
import engineProjection from '../map/engineProjection'
import type { LevelOfDetail } from '../map/Scales'
import { loadImage } from './images'
import Layer, { createClassName, type LayerEvents, type LayerOptions, type PrintSource } from './layer'
import PendingTiles from './PendingTiles'
import requestMissingTiles from './requestMissingTiles'
import type TileInfo from './TileInfo'
import TileLoadCounter from './TileLoadCounter'

/**
 * Base of all tiled layers. A subclass sets `tileInfo` and `spatialReference`, calls `finishLoad`, and provides the URL
 * of each tile.
 */
export default abstract class TiledMapServiceLayer<
  Events extends LayerEvents = LayerEvents,
> extends Layer<Events> {
  declare tileInfo: TileInfo | null
  override readonly engineLayer: TileLayer<TileImage>
  /** The URL template of the tiles, with "{level}", "{row}", and "{col}"; null if there is none. */
  tileTemplate: string | null = null
  #source: TileImage | null = null
  #timestamp = ''
  #loadCounter = new TileLoadCounter(this, () => requestMissingTiles(this.engineLayer))
  #pendingTiles = new PendingTiles()

  constructor(url: string | null, options: LayerOptions = {}) {
    super(url, options)
    this.engineLayer = new TileLayer({ className: createClassName(options.className) })
    const firstUpdate = this.on('update-end', () => {
      firstUpdate.remove()
      void this.#preloadTiles()
    })
  }

  /** Preloads coarser tiles, to fill in while finer ones load. The first view and the tools take priority. */
  async #preloadTiles(): Promise<void> {
    await config.defaults.map.pageReady
    this.engineLayer.setPreload(1)
  }

  /** The URL of a tile, by the level's number in the tile scheme. */
  abstract getTileUrl(level: number, row: number, column: number): string

  protected fillTemplate(template: string, level: number, row: number, column: number): string {
    return tileUrl(template, this.tileInfo!.lods, [level, row, column])
  }

  /** Whether a tile is neither requested nor shown. */
  protected isExcluded(_level: LevelOfDetail, _row: number, _column: number): boolean {
    return false
  }

  /** Tiles don't depend on the map's time. */
  override get _time(): null {
    return null
  }

  /** Bypasses the browser's cache. The old tiles stay until the new ones have loaded. */
  override refresh(): void {
    this.#timestamp = String(Date.now())
    this.requestRedraw()
  }

  protected override requestRedraw(): void {
    this.#source?.setTileUrlFunction(this.#source.getTileUrlFunction(), String(Date.now()))
  }

  override _setMap(map: CorvaneMap): void {
    if (this.tileInfo) this.engineLayer.setSource(this.#makeSource(this.tileInfo, map.wrapAround180))
    super._setMap(map)
  }

  override _unsetMap(map: CorvaneMap): void {
    super._unsetMap(map)
    this.engineLayer.setSource(null)
    this.#source = null
  }

  #makeSource({ lods, cols, rows, origin }: TileInfo, wrapX: boolean): TileImage {
    const source = new TileImage({
      projection: engineProjection(this.spatialReference!),
      tileGrid: new TileGrid({
        origin: [origin.x, origin.y],
        resolutions: lods.map(({ resolution }) => resolution),
        tileSize: [cols, rows],
        ...(this.fullExtent && {
          extent: [this.fullExtent.xmin, this.fullExtent.ymin, this.fullExtent.xmax, this.fullExtent.ymax],
        }),
      }),
      tileUrlFunction: ([z, x, y]) => {
        const level = lods[z!]!
        return this.isExcluded(level, y!, x!)
          ? undefined
          : this.#addTimestamp(this.getTileUrl(level.level, y!, x!))
      },
      tileLoadFunction: (tile, url) => {
        const image = (tile as ImageTile).getImage()
        if (!(image instanceof HTMLImageElement)) return
        this.#pendingTiles.add(image)
        // Load the basemap before the features on it, no matter how many requests they need.
        image.fetchPriority = 'high'
        loadImage(image, url)
      },
      wrapX,
      // Show tiles at once, without fading them in.
      transition: 0,
    })
    this.#loadCounter.watch(source)
    this.#source = source
    return source
  }

  override _printSource(_showLabels: boolean): PrintSource | null {
    const { tileTemplate, tileInfo, fullExtent } = this
    if (!tileTemplate || !tileInfo) return null
    const tiles = { tileInfo: tileInfo.toJson(), ...(fullExtent && { fullExtent: fullExtent.toJson() }) }
    return { url: tileTemplate, description: { type: 'WebTiledLayer', ...tiles } }
  }

  #addTimestamp(url: string): string {
    const _ts = this.#timestamp
    return _ts && !url.startsWith('data:') ? withParameters(url, { _ts }) : url
  }
}
