/** The responses of a service, page by page. `isComplete` is set after the last one. */
export default class Pages<Page> implements AsyncIterable<Page> {
  isComplete = false

  constructor(private responses: AsyncGenerator<Page, boolean>) {}

  async *[Symbol.asyncIterator](): AsyncGenerator<Page> {
    this.isComplete = yield* this.responses
  }

  /** The same pages, each converted by `convert`. */
  map<Other>(convert: (page: Page) => Other): Pages<Other> {
    return new Pages(this.#convertAll(convert))
  }

  async *#convertAll<Other>(convert: (page: Page) => Other) {
    for await (const page of this) yield convert(page)
    return this.isComplete
  }
}
