import type UrlTile from 'ol/source/UrlTile'
import jsapi from '../nls/jsapi'
import LoadCounter from './LoadCounter'
import type Layer from './layer'

/** Reports when a layer starts and finishes loading tiles, and whether too many of them failed. */
export default class TileLoadCounter {
  #loaded = 0
  #failed = 0
  #missing = 0
  /** Whether the layer has ever loaded a tile that isn't empty. */
  #hasTiles = false
  #counter: LoadCounter

  constructor(layer: Pick<Layer, 'onUpdateStart' | 'onUpdateEnd' | 'onError' | '_setDrawingResult'>) {
    this.#counter = new LoadCounter(
      () => {
        this.#loaded = this.#failed = this.#missing = 0
        layer.onUpdateStart()
      },
      (error) => {
        // Many servers have no tiles for empty areas, and respond with an error.
        this.#hasTiles ||= this.#loaded > this.#missing
        const areAllMissing = this.#missing > 0 && !this.#hasTiles
        layer._setDrawingResult(
          this.#failed > this.#loaded ? error : areAllMissing ? new Error(jsapi.map.noTiles) : undefined,
        )
        if (error) layer.onError(error)
        layer.onUpdateEnd(error)
      },
    )
  }

  /** Counts a tile that is shown as empty, because the server doesn't have it. */
  countMissing(): void {
    this.#missing++
  }

  watch(source: UrlTile): void {
    source.on('tileloadstart', () => this.#counter.begin())
    source.on('tileloadend', () => {
      this.#loaded++
      this.#counter.end()
    })
    source.on('tileloaderror', () => {
      this.#failed++
      this.#counter.end(new Error(jsapi.map.noTiles))
    })
  }
}
