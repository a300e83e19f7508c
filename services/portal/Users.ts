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

/** So many wrong passwords of one visitor end his attempts for a minute. */
const mostFailures = 10
const pause = 60_000

/** The portal's people: the accounts of the settings with what they may do. */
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

  may(username: string | null, privilege: string): boolean {
    return !!this.find(username)?.privileges.includes(privilege)
  }

  /** The user whom name and password belong to, or why there is none; others' guesses keep no `visitor` out. */
  async check(username = '', password = '', visitor = ''): Promise<User | 'wrong' | 'tooMany'> {
    const user = this.find(username)
    const key = `password ${visitor} ${user?.key ?? ''}`
    // Counted before the look: many guesses at once are as many as one after the other.
    if ((await this.counts.add(key, pause, mostFailures)) > mostFailures) return 'tooMany'
    // A name that nobody has takes as long.
    const isRight = await isPassword(password, (user ?? this.all[0]).password)
    if (!user || !isRight) return 'wrong'
    await this.counts.forget(key)
    return user
  }
}
