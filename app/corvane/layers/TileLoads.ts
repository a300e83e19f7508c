import type UrlTile from 'ol/source/UrlTile'
import jsapi from '../nls/jsapi'
import LoadCount from './LoadCount'
import type Layer from './layer'

/** Reports when a layer starts and finishes loading tiles, and whether too many of them failed. */
export default class TileLoads {
  #came = 0
  #failed = 0
  #lacking = 0
  /** Whether the layer has ever loaded a tile that isn't empty. */
  #hasTiles = false
  #loads: LoadCount

  constructor(layer: Pick<Layer, 'onUpdateStart' | 'onUpdateEnd' | 'onError' | '_drew'>) {
    this.#loads = new LoadCount(
      () => {
        this.#came = this.#failed = this.#lacking = 0
        layer.onUpdateStart()
      },
      (error) => {
        // Many servers have no tiles for empty areas, and respond with an error.
        this.#hasTiles ||= this.#came > this.#lacking
        const lacksAll = this.#lacking > 0 && !this.#hasTiles
        layer._drew(this.#failed > this.#came ? error : lacksAll ? new Error(jsapi.map.noTiles) : undefined)
        if (error) layer.onError(error)
        layer.onUpdateEnd(error)
      },
    )
  }

  /** Counts a tile that is shown as empty, because the server doesn't have it. */
  lacksOne(): void {
    this.#lacking++
  }

  follow(source: UrlTile): void {
    source.on('tileloadstart', () => this.#loads.begin())
    source.on('tileloadend', () => {
      this.#came++
      this.#loads.end()
    })
    source.on('tileloaderror', () => {
      this.#failed++
      this.#loads.end(new Error(jsapi.map.noTiles))
    })
  }
}
