/** Counts the images that a layer is loading. The layer is updating from the first request until the last one ends. */
export default class LoadCounter {
  #pending = 0
  #error: Error | undefined

  constructor(
    private onStart: () => void,
    private onEnd: (error?: Error) => void,
  ) {}

  begin(): void {
    if (this.#pending++ === 0) {
      this.#error = undefined
      this.onStart()
    }
  }

  end(error?: Error): void {
    this.#error ??= error
    // The next images of the same view are often requested right after one has loaded.
    queueMicrotask(() => {
      if (--this.#pending === 0) this.onEnd(this.#error)
    })
  }
}
