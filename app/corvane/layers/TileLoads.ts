import type UrlTile from 'ol/source/UrlTile'
import jsapi from '../nls/jsapi'
import LoadCount from './LoadCount'
import type Layer from './layer'

/** Tells when a layer's tiles are on their way, and whether those that matter came. */
export default class TileLoads {
  #came = 0
  #failed = 0
  #lacking = 0
  /** Whether there were ever any. */
  #hasTiles = false
  #loads: LoadCount

  constructor(layer: Pick<Layer, 'onUpdateStart' | 'onUpdateEnd' | 'onError' | '_drew'>) {
    this.#loads = new LoadCount(
      () => {
        this.#came = this.#failed = this.#lacking = 0
        layer.onUpdateStart()
      },
      (error) => {
        // Many servers have no tiles where there is nothing to see, and say so with an error.
        this.#hasTiles ||= this.#came > this.#lacking
        const lacksAll = this.#lacking > 0 && !this.#hasTiles
        layer._drew(this.#failed > this.#came ? error : lacksAll ? new Error(jsapi.map.noTiles) : undefined)
        if (error) layer.onError(error)
        layer.onUpdateEnd(error)
      },
    )
  }

  /** One of those that come is empty, since its server doesn't know it. */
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
