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

const roleIds = { admin: ['org_admin', 'account_admin'], publisher: ['org_publisher', 'account_publisher'] }
const standardRoles = [
  ...roleIds.admin,
  ...roleIds.publisher,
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
    this.privilegeObj = mapPrivileges(() => false)
  }

  /** Replaces all privileges. Unknown ones are ignored. */
  setPrivileges(granted: string[]): void {
    this.privilegeObj = mapPrivileges((privilege) => granted.includes(privilege))
  }

  _applyToAll(value: boolean): void {
    const { fullEdit } = this.privilegeObj['features']!['user']!
    this.privilegeObj = mapPrivileges(() => value)
    this.privilegeObj['features']!['user']!['fullEdit'] = fullEdit!
  }

  _buildPrivilegesArray(): string[] {
    const granted: string[] = []
    mapPrivileges((privilege) => {
      const [group, level, name] = privilege.split(':') as [string, string, string]
      if (this.privilegeObj[group]?.[level]?.[name] === true) granted.push(privilege)
      return false
    })
    // Code that reads this list expects "purchase" before "manage".
    const index = granted.indexOf('marketplace:admin:manage')
    if (index >= 0 && granted[index + 1] === 'marketplace:admin:purchase')
      granted.splice(index, 2, granted[index + 1]!, granted[index]!)
    return granted
  }

  isAdmin(): boolean {
    return roleIds.admin.includes(this.id)
  }

  isPublisher(): boolean {
    return roleIds.publisher.includes(this.id)
  }

  /** Whether the organization created the role itself. Such a role has its own ID. */
  isCustom(): boolean {
    return !!this.id && !standardRoles.includes(this.id)
  }

  canCreateItem(): boolean {
    return this.hasPrivilege('portal', 'user', 'createItem')
  }

  canPublishFeatures(): boolean {
    return this.hasPrivilege('portal', 'publisher', 'publishFeatures')
  }

  canUseSpatialAnalysis(): boolean {
    return this.hasPrivilege('premium', 'user', 'spatialanalysis')
  }

  canUseNetworkAnalysis(): boolean {
    return this.hasPrivilege('premium', 'user', 'networkanalysis')
  }

  canUseLocafill(): boolean {
    return this.hasPrivilege('premium', 'user', 'locafill')
  }

  canUseElevation(): boolean {
    return this.hasPrivilege('premium', 'user', 'elevation')
  }

  private hasPrivilege(group: string, level: string, name: string): boolean {
    return this.privilegeObj[group]?.[level]?.[name] === true
  }
}

function mapPrivileges(getValue: (text: string) => boolean): PrivilegeTree {
  const tree: PrivilegeTree = {}
  for (const [group, levels] of Object.entries(privileges)) {
    tree[group] = {}
    for (const [level, names] of Object.entries(levels)) {
      tree[group][level] = Object.fromEntries(
        names.map((name: string) => [name, getValue(`${group}:${level}:${name}`)]),
      )
    }
  }
  return tree
}
