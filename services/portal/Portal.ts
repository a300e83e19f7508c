import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { Context } from '../Endpoints'
import ServiceFault from '../ServiceFault'
import type { Group } from './content/groups'
import type Items from './Items'
import type { Item } from './Items'
import type SignOuts from './SignOuts'
import type Tokens from './Tokens'
import type Users from './Users'
import type { User } from './Users'

/** What all operations of the portal work with. */
export default interface Portal {
  context: Context
  users: Users
  tokens: Tokens
  signOuts: SignOuts
  items: Items
  groups: Group[]
}

/** Registers an operation, or a few related ones, under the portal's URL. */
export type Operation = (server: FastifyInstance, portal: Portal) => void

export const organization = 'demonstration'

/** The user who sent the request. Throws if the user isn't signed in. */
export function requireUser(portal: Portal, request: FastifyRequest): User {
  const user = portal.users.find(portal.tokens.userOf(request))
  if (!user) throw new ServiceFault(499, 'Token Required')
  return user
}

/** Returns an item if the user may read it, and throws otherwise. */
export function getReadableItem(portal: Portal, request: FastifyRequest, id: string): Item {
  const user = portal.users.find(portal.tokens.userOf(request))
  const item = portal.items.find(id)
  if (!item) throw new ServiceFault(404, 'Item does not exist or is inaccessible.')
  if (mayRead(portal, item, user)) return item
  if (!user) throw new ServiceFault(499, 'Token Required')
  throw new ServiceFault(
    403,
    'You do not have permissions to access this resource or perform this operation.',
  )
}

export function mayRead(portal: Pick<Portal, 'groups'>, item: Item, user: User | undefined): boolean {
  if (item.access === 'public') return true
  if (!user) return false
  if (item.access === 'org' || item.owner === user.username) return true
  return item.groups.some((id) => groupsOf(portal, user).some((group) => group.id === id))
}

export function groupsOf(portal: Pick<Portal, 'groups'>, user: User): Group[] {
  return portal.groups.filter((group) => group.members.includes(user.key))
}
