import type { Archive } from '../stores/Store'

/** The sign-ins that have ended. Each is one person's at one device: elsewhere the same account goes on. */
export default class SignOuts {
  #ended = new Set<string>()

  constructor(
    private archive: Archive,
    /** Milliseconds after which nothing of a sign-in can still hold. */
    private longest: number,
  ) {}

  has(signIn: string): boolean {
    return this.#ended.has(signIn)
  }

  /** Another process may have ended some since. */
  async refresh() {
    const names = [...(await this.archive.list()).keys()]
    const over = names.filter((name) => !(Number(name.split(' ')[1]) > Date.now()))
    if (over.length) await this.archive.delete(over)
    this.#ended = new Set(names.map((name) => name.split(' ')[0]))
  }

  async add(signIn: string) {
    await this.archive.put({ [`${signIn} ${Date.now() + this.longest}`]: { data: Buffer.from('') } })
    this.#ended.add(signIn)
  }
}
