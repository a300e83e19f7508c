import { parametersOf, registerReadOperation } from '../Endpoints'
import ServiceFault from '../ServiceFault'
import type { Group } from './content/groups'
import type Portal from './Portal'
import { groupsOf, type Operation, organization, requireUser } from './Portal'
import paginate from './paginate'
import parseQuery, { wordsOf } from './query'
import type { User } from './Users'

/** Users and groups. */
const community: Operation = (server, portal) => {
  registerReadOperation(server, '/community/self', (request) => {
    const user = requireUser(portal, request)
    return userRecord(portal, user, user)
  })

  registerReadOperation(server, '/community/users/:name', (request) => {
    const requester = portal.users.find(portal.tokens.userOf(request))
    const user = portal.users.find((request.params as { name: string }).name)
    if (!user) throw new ServiceFault(404, 'User does not exist or is inaccessible.')
    return userRecord(portal, user, requester)
  })

  registerReadOperation(server, '/community/groups', (request) => {
    const user = portal.users.find(portal.tokens.userOf(request))
    const parameters = parametersOf(request)
    const query = parseQuery(parameters.q ?? '')
    const groups = portal.groups.filter(
      (group) => canSee(group, user) && query.matches(toSearchable(portal, group)),
    )
    return paginate(
      groups.map((group) => groupRecord(portal, group)),
      parameters,
    )
  })

  registerReadOperation(server, '/community/groups/:id', (request) => {
    const user = portal.users.find(portal.tokens.userOf(request))
    const group = portal.groups.find(({ id }) => id === (request.params as { id: string }).id)
    if (!group || !canSee(group, user))
      throw new ServiceFault(404, 'Group does not exist or is inaccessible.')
    return groupRecord(portal, group)
  })
}

export default community

/** Everyone may see who a user is, but only the users themselves see their privileges. */
export function userRecord(portal: Portal, user: User, requester: User | undefined) {
  const { username, fullName, role, privileges } = user
  const [firstName, lastName] = fullName.split(' ')
  return {
    username,
    fullName,
    firstName,
    lastName,
    orgId: organization,
    access: 'public',
    culture: null,
    region: null,
    // Without this, pages derive the units from their language and ignore the portal.
    units: 'metric',
    thumbnail: null,
    tags: [],
    groups: groupsOf(portal, user)
      .filter((group) => canSee(group, requester))
      .map((group) => groupRecord(portal, group)),
    ...(user === requester && { role, roleId: role, privileges }),
  }
}

function canSee(group: Group, user: User | undefined): boolean {
  return group.access === 'public' || !!user
}

function groupRecord(portal: Portal, { members: _, ...group }: Group) {
  return { ...group, owner: ownerOf(portal, group.owner), description: group.snippet, isInvitationOnly: true }
}

function toSearchable(portal: Portal, group: Group) {
  return {
    exact: {
      id: [group.id],
      owner: [ownerOf(portal, group.owner)],
      access: [group.access],
      orgid: [organization],
    },
    texts: {
      title: [wordsOf(group.title)],
      snippet: [wordsOf(group.snippet)],
      tags: group.tags.map(wordsOf),
    },
  }
}

function ownerOf(portal: Portal, key: User['key']): string {
  return portal.context.settings.accounts[key].username
}
