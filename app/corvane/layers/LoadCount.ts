/** Counts a layer's pictures on their way: the layer updates from the first that leaves to the last that came. */
export default class LoadCount {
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
    // The next pictures of the same view are often asked for right after one came.
    queueMicrotask(() => {
      if (--this.#pending === 0) this.onEnd(this.#error)
    })
  }
}
