import type { Archive } from '../stores/Store'

/** Sign-ins that have ended. Each belongs to one device: the same account stays signed in on others. */
export default class SignOuts {
  #ended = new Set<string>()

  constructor(
    private archive: Archive,
    /** Milliseconds after which all tokens of a sign-in have expired. */
    private tokenLifetime: number,
  ) {}

  has(signIn: string): boolean {
    return this.#ended.has(signIn)
  }

  /** Another process may have ended sign-ins in the meantime. */
  async refresh() {
    const names = [...(await this.archive.list()).keys()]
    const expired = names.filter((name) => !(Number(name.split(' ')[1]) > Date.now()))
    if (expired.length) await this.archive.delete(expired)
    this.#ended = new Set(names.map((name) => name.split(' ')[0]))
  }

  async add(signIn: string) {
    await this.archive.put({ [`${signIn} ${Date.now() + this.tokenLifetime}`]: { data: Buffer.from('') } })
    this.#ended.add(signIn)
  }
}
