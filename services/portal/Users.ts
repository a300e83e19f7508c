import type Settings from '../settings'
import type { Account } from '../settings'
import type Counts from '../stores/Counts'
import { isPassword } from './passwords'

export type Role = keyof Settings['accounts']

export interface User extends Account {
  key: Role
  fullName: string
  role: string
  privileges: string[]
}

const descriptions: Record<Role, Pick<User, 'fullName' | 'role' | 'privileges'>> = {
  publisher: {
    fullName: 'Pat Publisher',
    role: 'org_publisher',
    privileges: [
      'portal:publisher:publishFeatures',
      'portal:publisher:publishTiles',
      'portal:user:createGroup',
      'portal:user:joinGroup',
      'portal:user:createItem',
      'portal:user:shareToGroup',
      'portal:user:shareToOrg',
      'portal:user:shareToPublic',
      'features:user:edit',
      'premium:user:geocode',
      'premium:user:networkanalysis',
      'premium:user:spatialanalysis',
      'premium:user:locafill',
      'premium:user:demographics',
      'premium:user:elevation',
    ],
  },
  viewer: { fullName: 'Vic Viewer', role: 'org_viewer', privileges: ['portal:user:joinGroup'] },
}

/** A visitor who enters this many wrong passwords for an account has to wait for a minute. */
const maxFailures = 10
const lockoutTime = 60_000

/** The portal's users: the accounts from the settings, with their privileges. */
export default class Users {
  readonly all: User[]

  constructor(
    { accounts }: Settings,
    private counts: Counts,
  ) {
    const roles = Object.keys(descriptions) as Role[]
    this.all = roles.map((key) => ({ key, ...accounts[key], ...descriptions[key] }))
  }

  find(username: string | null): User | undefined {
    return this.all.find((user) => user.username.toLowerCase() === username?.toLowerCase())
  }

  hasPrivilege(username: string | null, privilege: string): boolean {
    return !!this.find(username)?.privileges.includes(privilege)
  }

  /**
   * Returns the user with this name and password, or why there is none. Each `visitor` has a separate limit, so that
   * others can't lock a user out.
   */
  async authenticate(username = '', password = '', visitor = ''): Promise<User | 'wrong' | 'tooMany'> {
    // Phones add a space after a word that they complete.
    const user = this.find(username.trim())
    const key = `password ${visitor} ${user?.key ?? ''}`
    // Count the attempt first, so that simultaneous guesses can't exceed the limit.
    if ((await this.counts.add(key, lockoutTime, maxFailures)) > maxFailures) return 'tooMany'
    // An unknown name takes just as long, so that the time doesn't reveal which names exist.
    const isCorrect = await isPassword(password, (user ?? this.all[0]).password)
    if (!user || !isCorrect) return 'wrong'
    await this.counts.forget(key)
    return user
  }
}
