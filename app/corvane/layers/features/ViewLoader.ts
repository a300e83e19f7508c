import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import type PopupBase from '../../PopupBase'
import type { FoundFeatures } from '../../tasks/FeatureSet'
import Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import LoadCount from '../LoadCount'
import { cellsAround, cellsOf } from './cells'
import type KnownFeatures from './KnownFeatures'
import nextTask from './nextTask'
import { readAnswers } from './readPages'

/** The features that one query has found. */
interface Piece {
  ids: Set<string>
  stop: AbortController
  isRead: boolean
  /** Whether the service has more features than could be loaded. */
  isPart: boolean
  /** Whether all its features are on the map. */
  isShown: boolean
}

interface Question {
  key: string
  query: Partial<Query>
}

/** A layer loads no more features once the map shows this many. */
const most = 250_000
/** With more features than this, those that leave the view stay: removing and adding them would block the page. */
const few = 10_000
/** How many features are processed before the page can do something else. */
const portion = 500
/** The most requests at the same time for one query. */
const together = 4
/** Milliseconds to wait before loading, so that a map that keeps moving only loads features where it stops. */
const patience = 50

/**
 * Keeps the features in view on the map. The world is queried in cells, and the results of each are cached. Responses
 * that are no longer needed are ignored.
 */
export default class ViewLoader {
  #pieces = new Map<string, Piece>()
  #needed = new Set<string>()
  /** Whether the map still shows the results of another query. */
  #isStale = false
  /** Whether the map may show features that have been deleted from the service. */
  #isRenewed = false
  #timer = 0
  #loads: LoadCount

  constructor(
    private layer: FeatureLayer,
    private known: KnownFeatures,
  ) {
    this.#loads = new LoadCount(
      () => layer.onUpdateStart(),
      (error) => {
        layer._drew(error, !!error || this.#isWhole)
        layer.onUpdateEnd(error)
      },
    )
  }

  /** Loads the features that are missing in the view. */
  update(): void {
    clearTimeout(this.#timer)
    this.#timer = window.setTimeout(() => this.#update(), patience)
  }

  /** Reloads everything, perhaps with another query. What is on the map stays until the responses have arrived. */
  renew(isOtherQuestion = false): void {
    this.stop()
    this.#pieces.clear()
    this.#isStale ||= isOtherQuestion
    this.#isRenewed = true
    this.update()
  }

  /** Cancels all requests. */
  stop(): void {
    clearTimeout(this.#timer)
    for (const [key, piece] of this.#pieces) if (!piece.isRead) this.#drop(key, piece)
  }

  /** Adds a feature that was created or moved here to all results, because it may be in any of their cells. */
  adopt(graphic: Graphic): void {
    this.known.set(graphic)
    for (const { ids } of this.#pieces.values()) ids.add(this.known.idOf(graphic))
  }

  forget(id: unknown): void {
    this.known.delete(id)
    for (const { ids } of this.#pieces.values()) ids.delete(String(id))
  }

  #drop(key: string, piece: Piece): void {
    piece.stop.abort()
    this.#pieces.delete(key)
  }

  #update(): void {
    const { layer } = this
    const map = layer.getMap()
    if (!map || layer.suspended || !layer.isReadByView) return
    const questions = this.#questionsFor(map)
    this.#needed = new Set(questions.map(({ key }) => key))
    for (const [key, piece] of this.#pieces)
      if (!piece.isRead && !this.#needed.has(key)) this.#drop(key, piece)
    for (const question of questions) {
      const piece = this.#pieces.get(question.key)
      if (!piece) void this.#read(question)
      else if (piece.isRead && !piece.isShown) {
        this.#show([...piece.ids].flatMap((id) => this.known.get(id) ?? []))
        piece.isShown = true
      }
    }
    this.#settle()
  }

  #questionsFor(map: CorvaneMap): Question[] {
    const { layer } = this
    if (layer.isReadWhole) return [{ key: 'all', query: {} }]
    const keys = new Map<string, Question>()
    // Query areas outside the layer's extent, too: many descriptions are older than the data.
    for (const { key, extent: geometry, detail } of cellsOf(map.extent, map.getResolution())) {
      // Shapes that aren't simplified are the same at every scale, so a larger cell that was already read will do.
      const around = layer.isSimplified ? [] : [...cellsAround(key)]
      const read = around.find((larger) => {
        const piece = this.#pieces.get(larger)
        return piece?.isRead && !piece.isPart
      })
      const query = { geometry, ...(layer.isSimplified && { maxAllowableOffset: detail }) }
      keys.set(read ?? key, { key: read ?? key, query })
    }
    return [...keys.values()]
  }

  async #read({ key, query }: Question): Promise<void> {
    const { layer } = this
    const piece: Piece = {
      ids: new Set(),
      stop: new AbortController(),
      isRead: false,
      isPart: false,
      isShown: true,
    }
    const { signal } = piece.stop
    this.#pieces.set(key, piece)
    this.#loads.begin()
    let failure: Error | undefined
    try {
      const pages = readAnswers(layer.url!, layer._viewQuery(new Query(query)), { signal, together })
      for await (const page of pages) {
        await this.#take(page, piece)
        // The map can't show more features than this.
        if (layer.graphics.length >= most) break
      }
      piece.isPart = !pages.isWhole
      piece.isRead = true
    } catch (error) {
      if (!signal.aborted) {
        failure = error as Error
        this.#pieces.delete(key)
        layer.onError(failure)
      }
    }
    if (!signal.aborted) this.#settle(failure)
    this.#loads.end(failure)
  }

  async #take(page: FoundFeatures, piece: Piece): Promise<void> {
    const { features } = page
    for (let start = 0; start < features.length; start += portion) {
      await nextTask()
      piece.stop.signal.throwIfAborted()
      const part = { ...page, features: features.slice(start, start + portion) }
      const graphics = this.known.take(part, (graphic) => this.layer.isSelected(graphic))
      for (const graphic of graphics) piece.ids.add(this.known.idOf(graphic))
      this.#show(graphics)
    }
    if (this.layer.graphics.length >= most) this.#tidy()
  }

  #show(graphics: Graphic[]): void {
    for (const graphic of graphics) this.layer.add(graphic)
  }

  /** Once all responses have arrived, removes features from the map that are in none of them. */
  #settle(failure?: Error): void {
    const pieces = [...this.#needed].map((key) => this.#pieces.get(key))
    if (pieces.some((piece) => piece && !piece.isRead)) return
    // If a response is missing, keep the features that are there, unless they are the results of another query.
    const isMissing = failure || pieces.includes(undefined)
    if (!isMissing) this.layer._drew(undefined, this.#isWhole)
    else if (!this.#isStale) return
    if (this.#isRenewed || this.layer.graphics.length <= few) this.#tidy()
    this.#isStale = this.#isRenewed = false
    this.#forgetSome()
  }

  /** Whether all features in the view could be loaded. */
  get #isWhole(): boolean {
    return ![...this.#needed].some((key) => this.#pieces.get(key)?.isPart)
  }

  /** Removes features from the map that the view doesn't need. */
  #tidy(): void {
    const { layer, known } = this
    const pieces: Piece[] = []
    for (const [key, piece] of this.#pieces) {
      if (this.#needed.has(key)) pieces.push(piece)
      else piece.isShown = false
    }
    // A pop-up may still page through features that have left the view.
    const popup = layer.getMap()?.infoWindow as Partial<PopupBase> | undefined
    const shown = new Set(this.#isStale ? [] : popup?.features)
    const gone = layer.graphics.filter((graphic) => {
      const id = known.idOf(graphic)
      if (known.get(id) !== graphic || layer.isSelected(graphic)) return false
      return !shown.has(graphic) && !pieces.some(({ ids }) => ids.has(id))
    })
    layer.removeAll(gone)
  }

  /** If there are too many features, forgets those that aren't on the map, unless they have their own symbol. */
  #forgetSome(): void {
    if (this.known.size <= 2 * most) return
    for (const key of this.#pieces.keys()) if (!this.#needed.has(key)) this.#pieces.delete(key)
    this.known.keep((_, graphic) => !!graphic.getLayer() || !!graphic.symbol)
  }
}
