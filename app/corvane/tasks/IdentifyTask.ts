import { normalize } from '../geometry/normalizeUtils'
import type { CancellablePromise } from '../request'
import type IdentifyParameters from './IdentifyParameters'
import IdentifyResult, { type IdentifyResultJSON } from './IdentifyResult'
import Task, { type Callback, type Errback, required } from './Task'

/** Finds the features of a map service at a location. */
export default class IdentifyTask extends Task {
  override readonly declaredClass = 'corvane.tasks.IdentifyTask'
  gdbVersion: string | null

  constructor(url: string, { gdbVersion = null }: { gdbVersion?: string | null } = {}) {
    super(url)
    this._url.path = `${this._url.path.replace(/\/+$/, '')}/identify`
    this.gdbVersion = gdbVersion
    this._eventMap = { complete: ['results'] }
    this.registerConnectEvents()
  }

  execute(
    parameters: IdentifyParameters,
    callback?: Callback<[IdentifyResult[]]>,
    errback?: Errback,
  ): CancellablePromise<IdentifyResult[]> {
    const { geometry } = parameters
    const content = parameters.toJson({
      geometry: geometry && this.normalization ? normalize(geometry) : geometry,
    })
    const read = ({ results }: { results: IdentifyResultJSON[] }) =>
      required(results).map((result) => new IdentifyResult(result))
    return this.sendAndReport('', { ...this._encode(content), gdbVersion: this.gdbVersion }, read, {
      hook: 'onComplete',
      callback,
      errback,
    })
  }
}
