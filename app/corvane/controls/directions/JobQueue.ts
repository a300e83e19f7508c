/** Runs asynchronous jobs strictly one after another, even if one of them fails. */
export default class JobQueue {
  #last: Promise<unknown> = Promise.resolve()
  #waiting = 0

  constructor(private tell: (isBusy: boolean) => void = () => {}) {}

  get isBusy(): boolean {
    return this.#waiting > 0
  }

  add<T>(job: () => T | PromiseLike<T>): Promise<T> {
    this.#count(1)
    const result = this.#last.then(job)
    this.#last = result.then(
      () => this.#count(-1),
      () => this.#count(-1),
    )
    return result
  }

  #count(step: 1 | -1): void {
    const wasBusy = this.isBusy
    this.#waiting += step
    if (wasBusy !== this.isBusy) this.tell(this.isBusy)
  }
}
