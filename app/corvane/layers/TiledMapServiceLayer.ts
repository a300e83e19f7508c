import type ImageTile from 'ol/ImageTile'
import TileLayer from 'ol/layer/Tile'
import TileImage from 'ol/source/TileImage'
import TileGrid from 'ol/tilegrid/TileGrid'
import tileAddress from 'rules/places/tileAddress'
import config from '../config'
import { withParameters } from '../io/parameters'
import type CorvaneMap from '../map'
import engineProjection from '../map/engineProjection'
import type { LevelOfDetail } from '../map/Scales'
import AwaitedTiles from './AwaitedTiles'
import Layer, { type LayerEvents, type LayerOptions, ownClassName, type PrintSource } from './layer'
import { loadPicture } from './pictures'
import type TileInfo from './TileInfo'
import TileLoads from './TileLoads'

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
  #refreshed = ''
  #loads = new TileLoads(this)
  #awaited = new AwaitedTiles()

  constructor(url: string | null, options: LayerOptions = {}) {
    super(url, options)
    this.engineLayer = new TileLayer({ className: ownClassName(options.className) })
    const first = this.on('update-end', () => {
      first.remove()
      void this.#lookAhead()
    })
  }

  /** Preloads coarser tiles, to fill in while finer ones load. The first view and the tools take priority. */
  async #lookAhead(): Promise<void> {
    await config.defaults.map.pageReady
    this.engineLayer.setPreload(1)
  }

  /** The URL of a tile, by the level's number in the tile scheme. */
  abstract getTileUrl(level: number, row: number, column: number): string

  /** Fills in a URL template for a tile. */
  protected fillIn(template: string, level: number, row: number, column: number): string {
    return tileAddress(template, this.tileInfo!.lods, [level, row, column])
  }

  /** Whether a tile is neither requested nor shown. */
  protected leavesOut(_level: LevelOfDetail, _row: number, _column: number): boolean {
    return false
  }

  /** Tiles don't depend on the map's time. */
  override get _time(): null {
    return null
  }

  /** Bypasses the browser's cache. The old tiles stay until the new ones have loaded. */
  override refresh(): void {
    this.#refreshed = String(Date.now())
    this.drawAgain()
  }

  protected override drawAgain(): void {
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
        return this.leavesOut(level, y!, x!) ? undefined : this.#fresh(this.getTileUrl(level.level, y!, x!))
      },
      tileLoadFunction: (tile, address) => {
        const image = (tile as ImageTile).getImage()
        if (!(image instanceof HTMLImageElement)) return
        this.#awaited.add(image)
        // Load the basemap before the features on it, no matter how many requests they need.
        image.fetchPriority = 'high'
        loadPicture(image, address)
      },
      wrapX,
      // Show tiles at once, without fading them in.
      transition: 0,
    })
    this.#loads.follow(source)
    this.#source = source
    return source
  }

  override _printSource(_showLabels: boolean): PrintSource | null {
    const { tileTemplate, tileInfo, fullExtent } = this
    if (!tileTemplate || !tileInfo) return null
    const tiles = { tileInfo: tileInfo.toJson(), ...(fullExtent && { fullExtent: fullExtent.toJson() }) }
    return { address: tileTemplate, description: { type: 'WebTiledLayer', ...tiles } }
  }

  #fresh(address: string): string {
    const _ts = this.#refreshed
    return _ts && !address.startsWith('data:') ? withParameters(address, { _ts }) : address
  }
}
