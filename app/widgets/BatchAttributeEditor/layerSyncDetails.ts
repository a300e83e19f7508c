import type FeatureEditResult from 'corvane/layers/FeatureEditResult'
import type { EditResults } from 'corvane/layers/features/edits'
import Evented from 'toolkit/Evented'

export interface Progress {
  layerID: string
  /** The number of features in this request. */
  countRequest: number
  /** The number of features saved so far, and the number to save. */
  countSoFar: number
  totalToSync: number
  addded: FeatureEditResult[]
  removed: FeatureEditResult[]
}

type InitialDetails = Pick<LayerSyncDetails, 'layerID' | 'numberOfRequest' | 'totalRecordsToSync'> &
  Partial<Pick<LayerSyncDetails, 'recordsSynced'>>

/** Tracks the requests that save the features of one layer, until the last one has succeeded or failed. */
export default class LayerSyncDetails extends Evented<{ requestComplete: Progress; complete: object }> {
  declaredClass = 'layerSyncDetails'
  layerID = ''
  numberOfRequest = 0
  /** The number of requests that have received a response. */
  requestComplete = 0
  totalRecordsToSync = 0
  /** The number of saved features, without those that the service rejected. */
  recordsSynced = 0
  deferreds: Promise<EditResults>[] = []
  complete = false
  hasError = false
  /** The reasons why features weren't saved. */
  reasons = new Set<string>()
  #hasRequestFailed = false

  constructor(details: InitialDetails) {
    super()
    Object.assign(this, details)
  }

  addDeferred(deferred: Promise<EditResults>): void {
    this.deferreds.push(deferred)
    deferred.then(
      (results) => this.#handleResults(results),
      (error: Error) => {
        console.error('error: ', error)
        // After a failed request, the remaining ones aren't sent.
        this.#hasRequestFailed = true
        this.#addFailure(error.message)
        this.#reportIfComplete()
      },
    )
  }

  isComplete(): boolean {
    this.complete = this.#hasRequestFailed || this.numberOfRequest === this.requestComplete
    return this.complete
  }

  #handleResults({ adds, updates, deletes }: EditResults): void {
    for (const { success, error } of updates) {
      if (success) this.recordsSynced++
      else this.#addFailure(error?.message)
    }
    this.requestComplete++
    this.emit('requestComplete', {
      layerID: this.layerID,
      countRequest: updates.length,
      countSoFar: this.recordsSynced,
      totalToSync: this.totalRecordsToSync,
      addded: adds,
      removed: deletes,
    })
    this.#reportIfComplete()
  }

  #addFailure(reason = ''): void {
    this.hasError = true
    if (reason) this.reasons.add(reason)
  }

  #reportIfComplete(): void {
    if (this.isComplete()) this.emit('complete', {})
  }
}
