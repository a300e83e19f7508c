import type { FastifyRequest } from 'fastify'
import { originOf, parametersOf, registerWriteOperation } from '../Endpoints'
import ServiceFault from '../ServiceFault'
import { isText } from './content'
import { createItemDefaults, type Item, type ItemContents, newId, toStored } from './Items'
import type Portal from './Portal'
import { groupsOf, type Operation, requireUser } from './Portal'
import type { User } from './Users'

type RouteParams = { id: string; name: string }

/** Parameters that may be long: `text` is the item's data, such as a web map. */
const longParameters = ['text']

/** Adding, changing, sharing, and deleting one's own items. */
const publish: Operation = (server, portal) => {
  registerWriteOperation(
    server,
    '/content/users/:name/addItem',
    async (request) => {
      const user = requireOwner(portal, request)
      requirePrivilege(user, 'portal:user:createItem')
      const { title, type } = parametersOf(request)
      if (!title?.trim() || !type?.trim()) throw new ServiceFault(400, 'An item needs a title and a type.')
      const { item, data, thumbnail } = applyParameters(request, {
        ...createItemDefaults(),
        id: newId(),
        owner: user.username,
        title: '',
        type: '',
        extent: [],
        access: 'private',
        created: Date.now(),
        modified: 0,
        thumbnail: null,
      })
      await portal.items.put(item, data, thumbnail)
      return { success: true, id: item.id, folder: null }
    },
    longParameters,
  )

  registerWriteOperation(
    server,
    '/content/users/:name/items/:id/update',
    async (request) => {
      const { id } = getOwnItem(portal, request)
      await portal.items.change(id, (item) => applyParameters(request, item))
      return { success: true, id }
    },
    longParameters,
  )

  registerWriteOperation(server, '/content/users/:name/items/:id/delete', async (request) => {
    const { id } = getOwnItem(portal, request)
    await portal.items.remove(id)
    return { success: true, itemId: id }
  })

  registerWriteOperation(server, '/content/users/:name/items/:id/share', async (request) => {
    const { id } = getOwnItem(portal, request)
    const user = requireUser(portal, request)
    const { everyone, org, groups } = parametersOf(request) as Record<string, string | undefined>
    if ([everyone, org, groups].every((value) => value === undefined))
      throw new ServiceFault(400, 'Specify who to share the item with.')
    const requestedGroups = groups?.split(',').filter(Boolean) ?? []
    const shared = requestedGroups.filter((id) => groupsOf(portal, user).some((group) => group.id === id))
    const access = everyone === 'true' ? 'public' : org === 'true' ? 'org' : undefined
    if (access === 'public') requirePrivilege(user, 'portal:user:shareToPublic')
    if (access === 'org') requirePrivilege(user, 'portal:user:shareToOrg')
    if (shared.length) requirePrivilege(user, 'portal:user:shareToGroup')
    await portal.items.change(id, (item) => {
      const groups = [...new Set([...item.groups, ...shared])]
      return { item: { ...item, access: access ?? (groups.length ? 'shared' : 'private'), groups } }
    })
    return { itemId: id, notSharedWith: requestedGroups.filter((id) => !shared.includes(id)) }
  })

  registerWriteOperation(server, '/content/users/:name/items/:id/unshare', async (request) => {
    const { id } = getOwnItem(portal, request)
    const removed = (parametersOf(request).groups ?? '').split(',')
    await portal.items.change(id, (item) => {
      const groups = item.groups.filter((id) => !removed.includes(id))
      const access = item.access === 'shared' && !groups.length ? 'private' : item.access
      return { item: { ...item, access, groups } }
    })
    return { itemId: id, notUnsharedFrom: [] }
  })
}

export default publish

/** The signed-in user. Throws if the URL contains another user's name. */
function requireOwner(portal: Portal, request: FastifyRequest): User {
  const user = requireUser(portal, request)
  if (portal.users.find((request.params as RouteParams).name) !== user) throw forbidden()
  return user
}

function getOwnItem(portal: Portal, request: FastifyRequest): Item {
  const user = requireOwner(portal, request)
  const item = portal.items.find((request.params as RouteParams).id)
  if (!item) throw new ServiceFault(404, 'Item does not exist or is inaccessible.')
  if (item.owner !== user.username) throw forbidden()
  return item
}

function requirePrivilege(user: User, privilege: string) {
  if (!user.privileges.includes(privilege)) throw forbidden()
}

function forbidden(): ServiceFault {
  return new ServiceFault(
    403,
    'You do not have permissions to access this resource or perform this operation.',
  )
}

/** Applies what the request specifies, and keeps the rest. */
function applyParameters(request: FastifyRequest, item: Item): ItemContents {
  const parameters = parametersOf(request)
  const origin = originOf(request)
  const changed: Item = { ...item, modified: Date.now() }
  for (const name of [
    'title',
    'type',
    'snippet',
    'description',
    'accessInformation',
    'licenseInfo',
  ] as const) {
    if (parameters[name] != null) changed[name] = parameters[name]
  }
  for (const name of ['tags', 'typeKeywords'] as const) {
    if (parameters[name] != null) changed[name] = listOf(parameters[name])
  }
  if (parameters.url != null) changed.url = toStored(parameters.url, origin) || null
  if (parameters.extent != null) changed.extent = extentOf(parameters.extent)

  let data: Buffer | undefined
  const file = request.uploads.find(({ field }) => field === 'file')
  if (parameters.text != null) {
    changed.dataType = isJson(parameters.text) ? 'application/json' : 'text/plain'
    data = Buffer.from(toStored(parameters.text, origin))
  } else if (file) {
    changed.dataType = file.type
    changed.name = file.name
    data = isText(file.type) ? Buffer.from(toStored(file.data.toString(), origin)) : file.data
  }
  const thumbnail = request.uploads.find(({ field }) => field === 'thumbnail')
  if (thumbnail) {
    const extension = extensionOf(thumbnail.data)
    if (!extension) throw new ServiceFault(400, 'The thumbnail must be a PNG or JPEG image.')
    changed.thumbnail = `thumbnail/thumbnail.${extension}`
  }
  return { item: changed, data, thumbnail: thumbnail?.data }
}

/** Detects the image type from the first bytes, because the file name can be wrong. */
function extensionOf(image: Buffer): string | undefined {
  const start = image.toString('latin1', 0, 4)
  return start === '\x89PNG' ? 'png' : start.startsWith('\xff\xd8\xff') ? 'jpg' : undefined
}

function listOf(text: string): string[] {
  return text
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean)
}

/** "west,south,east,north" in degrees, or the two corners as JSON text. */
function extentOf(text: string): Item['extent'] {
  const numbers = text
    .replace(/[[\]\s]/g, '')
    .split(',')
    .map(Number)
  if (!text.trim()) return []
  if (numbers.length !== 4 || !numbers.every((degrees) => Math.abs(degrees) <= 360))
    throw new ServiceFault(400, 'The extent is not valid.')
  return [
    [numbers[0], numbers[1]],
    [numbers[2], numbers[3]],
  ]
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}
