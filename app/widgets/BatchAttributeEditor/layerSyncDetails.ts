import type FeatureEditResult from 'corvane/layers/FeatureEditResult'
import type { EditResults } from 'corvane/layers/features/edits'
import Evented from 'toolkit/Evented'

export interface Progress {
  layerID: string
  /** Answers in this request. */
  countRequest: number
  /** Features saved by now, and those that are to be. */
  countSoFar: number
  totalToSync: number
  addded: FeatureEditResult[]
  removed: FeatureEditResult[]
}

type Beginning = Pick<LayerSyncDetails, 'layerID' | 'numberOfRequest' | 'totalRecordsToSync'> &
  Partial<Pick<LayerSyncDetails, 'recordsSynced'>>

/** Follows the requests by which the features of one layer are saved, until the last has ended in whatever way. */
export default class LayerSyncDetails extends Evented<{ requestComplete: Progress; complete: object }> {
  declaredClass = 'layerSyncDetails'
  layerID = ''
  numberOfRequest = 0
  /** Requests that were answered. */
  requestComplete = 0
  totalRecordsToSync = 0
  /** Features that are saved; one that the service refused isn't. */
  recordsSynced = 0
  deferreds: Promise<EditResults>[] = []
  complete = false
  hasError = false
  /** Why features weren't saved, each reason once. */
  reasons = new Set<string>()
  #isBroken = false

  constructor(details: Beginning) {
    super()
    Object.assign(this, details)
  }

  addDeferred(deferred: Promise<EditResults>): void {
    this.deferreds.push(deferred)
    deferred.then(
      (results) => this.#answered(results),
      (error: Error) => {
        console.error('error: ', error)
        // The requests that were to follow aren't sent.
        this.#isBroken = true
        this.#fail(error.message)
        this.#end()
      },
    )
  }

  isComplete(): boolean {
    this.complete = this.#isBroken || this.numberOfRequest === this.requestComplete
    return this.complete
  }

  #answered({ adds, updates, deletes }: EditResults): void {
    for (const { success, error } of updates) {
      if (success) this.recordsSynced++
      else this.#fail(error?.message)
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
    this.#end()
  }

  #fail(reason = ''): void {
    this.hasError = true
    if (reason) this.reasons.add(reason)
  }

  #end(): void {
    if (this.isComplete()) this.emit('complete', {})
  }
}
