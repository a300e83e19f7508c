import type UrlTile from 'ol/source/UrlTile'
import jsapi from '../nls/jsapi'
import LoadCounter from './LoadCounter'
import type Layer from './layer'
import Retry from './Retry'

/** Milliseconds. Many servers have no tiles for empty areas, so they are asked less and less often. */
const retryDelays = { first: 4000, max: 600_000 }

/**
 * Reports when a layer starts and finishes loading tiles, and whether too many of them failed. Those that failed are
 * requested again later.
 */
export default class TileLoadCounter {
  #loaded = 0
  #failed = 0
  #missing = 0
  /** Whether the layer has ever loaded a tile that isn't empty. */
  #hasTiles = false
  /** Whether tiles have failed since the last retry. */
  #hasGaps = false
  /** The positions of tiles that have failed, and not loaded since. */
  #gaps = new Set<string>()
  #isFailing = false
  #counter: LoadCounter

  constructor(
    layer: Pick<Layer, 'onUpdateStart' | 'onUpdateEnd' | 'onError' | '_setDrawingResult'>,
    requestMissingTiles: () => void,
  ) {
    const retry = new Retry(() => {
      this.#hasGaps = false
      requestMissingTiles()
    }, retryDelays)
    this.#counter = new LoadCounter(
      () => {
        this.#loaded = this.#failed = this.#missing = 0
        layer.onUpdateStart()
      },
      (error) => {
        // Many servers have no tiles for empty areas, and respond with an error.
        this.#hasTiles ||= this.#loaded > this.#missing
        const areAllMissing = this.#missing > 0 && !this.#hasTiles
        // Tiles that fail again say nothing about the others, which may still be there.
        this.#isFailing = this.#failed > this.#loaded || (this.#isFailing && !this.#loaded)
        layer._setDrawingResult(
          this.#isFailing ? error : areAllMissing ? new Error(jsapi.map.noTiles) : undefined,
        )
        if (!this.#hasGaps) {
          if (error) retry.schedule()
          else retry.stop()
          this.#hasGaps = !!error
        }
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
    source.on('tileloadend', ({ tile }) => {
      this.#loaded++
      this.#gaps.delete(`${tile.tileCoord}`)
      this.#counter.end()
    })
    source.on('tileloaderror', ({ tile }) => {
      const position = `${tile.tileCoord}`
      if (!this.#gaps.has(position)) this.#failed++
      this.#gaps.add(position)
      this.#counter.end(new Error(jsapi.map.noTiles))
    })
  }
}
