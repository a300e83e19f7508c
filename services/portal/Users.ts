import { createHash, timingSafeEqual } from 'node:crypto'
import type Settings from '../settings'
import type { Account } from '../settings'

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

/** The portal's people: the accounts of the settings with what they may do. */
export default class Users {
  readonly all: User[]

  constructor({ accounts }: Settings) {
    const roles = Object.keys(descriptions) as Role[]
    this.all = roles.map((key) => ({ key, ...accounts[key], ...descriptions[key] }))
  }

  find(username: string | null): User | undefined {
    return this.all.find((user) => user.username.toLowerCase() === username?.toLowerCase())
  }

  may(username: string | null, privilege: string): boolean {
    return !!this.find(username)?.privileges.includes(privilege)
  }

  /** The user whom name and password belong to. */
  check(username = '', password = ''): User | undefined {
    const user = this.find(username)
    return user && timingSafeEqual(digest(user.password), digest(password)) ? user : undefined
  }
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest()
}
