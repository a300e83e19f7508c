/** Runs asynchronous jobs strictly one after another, even if one of them fails. */
export default class JobQueue {
  #last: Promise<unknown> = Promise.resolve()
  #pendingCount = 0

  constructor(private onBusyChange: (isBusy: boolean) => void = () => {}) {}

  get isBusy(): boolean {
    return this.#pendingCount > 0
  }

  add<T>(job: () => T | PromiseLike<T>): Promise<T> {
    this.#updateCount(1)
    const result = this.#last.then(job)
    this.#last = result.then(
      () => this.#updateCount(-1),
      () => this.#updateCount(-1),
    )
    return result
  }

  #updateCount(change: 1 | -1): void {
    const wasBusy = this.isBusy
    this.#pendingCount += change
    if (wasBusy !== this.isBusy) this.onBusyChange(this.isBusy)
  }
}
