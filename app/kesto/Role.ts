/** The privileges that a portal knows, by group and level. */
const privileges = {
  portal: {
    admin: [
      'inviteUsers',
      'disableUsers',
      'viewUsers',
      'updateUsers',
      'deleteUsers',
      'changeUserRoles',
      'viewGroups',
      'updateGroups',
      'deleteGroups',
      'reassignGroups',
      'assignToGroups',
      'manageEnterpriseGroups',
      'viewItems',
      'updateItems',
      'deleteItems',
      'reassignItems',
      'manageLicenses',
    ],
    publisher: ['publishFeatures', 'publishTiles', 'publishScenes'],
    user: [
      'createGroup',
      'joinGroup',
      'joinNonOrgGroup',
      'createItem',
      'shareToGroup',
      'shareToOrg',
      'shareToPublic',
      'shareGroupToOrg',
      'shareGroupToPublic',
    ],
  },
  features: { user: ['edit', 'fullEdit'] },
  opendata: { user: ['openDataAdmin', 'designateGroup'] },
  premium: {
    user: ['geocode', 'networkanalysis', 'spatialanalysis', 'locafill', 'demographics', 'elevation'],
  },
  marketplace: { admin: ['manage', 'purchase', 'startTrial'] },
}

type PrivilegeTree = Record<string, Record<string, Record<string, boolean>>>

const builtIn = { admin: ['org_admin', 'account_admin'], publisher: ['org_publisher', 'account_publisher'] }
const ordinary = [
  ...builtIn.admin,
  ...builtIn.publisher,
  'org_user',
  'account_user',
  'org_viewer',
  'account_viewer',
]

/** What a signed-in user of the portal may do. */
export default class Role {
  id: string
  role: string
  privilegeObj: PrivilegeTree = {}

  constructor({ id, role }: { id: string; role: string }) {
    this.id = id
    this.role = role
    this._initPrivilegesObject()
  }

  _initPrivilegesObject(): void {
    this.privilegeObj = mapLeaves(() => false)
  }

  /** Replaces all privileges. Unknown ones are ignored. */
  setPrivileges(texts: string[]): void {
    this.privilegeObj = mapLeaves((text) => texts.includes(text))
  }

  _applyToAll(value: boolean): void {
    const { fullEdit } = this.privilegeObj['features']!['user']!
    this.privilegeObj = mapLeaves(() => value)
    this.privilegeObj['features']!['user']!['fullEdit'] = fullEdit!
  }

  _buildPrivilegesArray(): string[] {
    const texts: string[] = []
    mapLeaves((text) => {
      const [group, level, name] = text.split(':') as [string, string, string]
      if (this.privilegeObj[group]?.[level]?.[name] === true) texts.push(text)
      return false
    })
    // Code that reads this list expects "purchase" before "manage".
    const place = texts.indexOf('marketplace:admin:manage')
    if (place >= 0 && texts[place + 1] === 'marketplace:admin:purchase')
      texts.splice(place, 2, texts[place + 1]!, texts[place]!)
    return texts
  }

  isAdmin(): boolean {
    return builtIn.admin.includes(this.id)
  }

  isPublisher(): boolean {
    return builtIn.publisher.includes(this.id)
  }

  /** Whether the organization created the role itself. Such a role has its own ID. */
  isCustom(): boolean {
    return !!this.id && !ordinary.includes(this.id)
  }

  canCreateItem(): boolean {
    return this.may('portal', 'user', 'createItem')
  }

  canPublishFeatures(): boolean {
    return this.may('portal', 'publisher', 'publishFeatures')
  }

  canUseSpatialAnalysis(): boolean {
    return this.may('premium', 'user', 'spatialanalysis')
  }

  canUseNetworkAnalysis(): boolean {
    return this.may('premium', 'user', 'networkanalysis')
  }

  canUseLocafill(): boolean {
    return this.may('premium', 'user', 'locafill')
  }

  canUseElevation(): boolean {
    return this.may('premium', 'user', 'elevation')
  }

  private may(group: string, level: string, name: string): boolean {
    return this.privilegeObj[group]?.[level]?.[name] === true
  }
}

function mapLeaves(value: (text: string) => boolean): PrivilegeTree {
  const tree: PrivilegeTree = {}
  for (const [group, levels] of Object.entries(privileges)) {
    tree[group] = {}
    for (const [level, names] of Object.entries(levels)) {
      tree[group][level] = Object.fromEntries(
        names.map((name: string) => [name, value(`${group}:${level}:${name}`)]),
      )
    }
  }
  return tree
}
