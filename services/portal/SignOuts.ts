import type { Archive } from '../stores/Store'
import type Users from './Users'
import type { User } from './Users'

/** How often each user has signed out, which ends what somebody could get new tokens with. */
export default class SignOuts {
  #counts = new Map<string, number>()

  constructor(
    private archive: Archive,
    private users: Users,
  ) {}

  of({ key }: User): number {
    return this.#counts.get(key) ?? 0
  }

  /** Another process may have counted since. */
  async refresh() {
    await Promise.all(
      this.users.all.map(async ({ key }) => {
        const file = await this.archive.get(key)
        if (file) this.#counts.set(key, Number(file.data.toString()))
      }),
    )
  }

  async add(user: User) {
    await this.refresh()
    const count = this.of(user) + 1
    await this.archive.put({ [user.key]: { data: Buffer.from(String(count)) } })
    this.#counts.set(user.key, count)
  }
}
