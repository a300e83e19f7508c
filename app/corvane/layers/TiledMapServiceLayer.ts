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
 * Base of all layers drawn from tiles. A subclass sets `tileInfo` and `spatialReference`, calls `finishLoad`,
 * and knows the address of each tile.
 */
export default abstract class TiledMapServiceLayer<
  Events extends LayerEvents = LayerEvents,
> extends Layer<Events> {
  declare tileInfo: TileInfo | null
  override readonly engineLayer: TileLayer<TileImage>
  /** The address of every tile, with places for "{level}", "{row}" and "{col}"; null where tiles have none. */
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

  /** Coarser tiles fill the place of fine ones that are on their way; the first view and the tools come before them. */
  async #lookAhead(): Promise<void> {
    await config.defaults.map.pageReady
    this.engineLayer.setPreload(1)
  }

  /** The address of a tile, by the level's number in the tile scheme. */
  abstract getTileUrl(level: number, row: number, column: number): string

  /** The address that a template gives a tile. */
  protected fillIn(template: string, level: number, row: number, column: number): string {
    return tileAddress(template, this.tileInfo!.lods, [level, row, column])
  }

  /** Whether a tile is neither asked for nor shown. */
  protected leavesOut(_level: LevelOfDetail, _row: number, _column: number): boolean {
    return false
  }

  /** Tiles are the same at any time. */
  override get _time(): null {
    return null
  }

  /** Also past what the browser has stored. The old tiles stay until the new ones are there. */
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
        // The ground comes before the records on it, however many requests these take.
        image.fetchPriority = 'high'
        loadPicture(image, address)
      },
      wrapX,
      // What has come is seen at once.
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
