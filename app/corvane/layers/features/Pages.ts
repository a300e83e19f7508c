/** The responses of a service, page by page. After the last one, `isWhole` tells whether the results are complete. */
export default class Pages<Page> implements AsyncIterable<Page> {
  isWhole = false

  constructor(private answers: AsyncGenerator<Page, boolean>) {}

  async *[Symbol.asyncIterator](): AsyncGenerator<Page> {
    this.isWhole = yield* this.answers
  }

  /** The same pages, each converted by `turn`. */
  as<Other>(turn: (page: Page) => Other): Pages<Other> {
    return new Pages(this.#turned(turn))
  }

  async *#turned<Other>(turn: (page: Page) => Other) {
    for await (const page of this) yield turn(page)
    return this.isWhole
  }
}
