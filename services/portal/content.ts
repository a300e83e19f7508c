import type { FastifyReply, FastifyRequest } from 'fastify'
import { originOf, parametersOf, registerReadOperation } from '../Endpoints'
import ServiceFault from '../ServiceFault'
import { type Item, placeholderOrigin } from './Items'
import itemRecord from './itemRecord'
import type Portal from './Portal'
import { getReadableItem, mayRead, type Operation } from './Portal'
import paginate from './paginate'
import StylePainter from './thumbnail/StylePainter'
import drawThumbnail from './thumbnails'

type RouteParams = { id: string; name: string }

/** Reading items: their description, data, and thumbnail, and the list of a user's items. */
const content: Operation = (server, portal) => {
  const painter = new StylePainter()
  server.addHook('onClose', () => painter.close())

  registerReadOperation(server, '/content/items/:id', (request) => {
    const item = getReadableItem(portal, request, (request.params as RouteParams).id)
    portal.items.countView(item)
    return itemRecord(item, originOf(request))
  })

  registerReadOperation(server, '/content/items/:id/data', (request, reply) =>
    sendData(portal, getReadableItem(portal, request, (request.params as RouteParams).id), request, reply),
  )

  registerReadOperation(server, '/content/items/:id/info/*', async (request, reply) => {
    const item = getReadableItem(portal, request, (request.params as RouteParams).id)
    if (!item.thumbnail || (request.params as Record<string, string>)['*'] !== item.thumbnail) {
      return reply.code(404).type('text/plain').send('The image doesn’t exist.')
    }
    const image =
      (await portal.items.readThumbnail(item.id)) ?? (await drawThumbnail(server, portal, painter, item))
    return reply
      .type(/\.jpe?g$/i.test(item.thumbnail) ? 'image/jpeg' : 'image/png')
      .header('cache-control', 'max-age=60')
      .header('x-content-type-options', 'nosniff')
      .send(image)
  })

  registerReadOperation(server, '/content/users/:name', (request) => {
    const user = portal.users.find(portal.tokens.userOf(request))
    const owner = portal.users.find((request.params as RouteParams).name)
    if (!owner) throw new ServiceFault(404, 'User does not exist or is inaccessible.')
    const items = portal.items.all.filter(
      (item) => item.owner === owner.username && mayRead(portal, item, user),
    )
    const { results, ...rest } = paginate(items, { num: '100', ...parametersOf(request) })
    return {
      ...rest,
      username: owner.username,
      currentFolder: null,
      folders: [],
      items: results.map((item) => itemRecord(item, originOf(request))),
    }
  })
}

export default content

/** Sends an item's data. The caller checks that the user may read it. */
export async function sendData({ items }: Portal, item: Item, request: FastifyRequest, reply: FastifyReply) {
  const data = await items.readData(item.id)
  if (!data) throw new ServiceFault(404, 'The item has no data.')
  const declaredType = item.dataType ?? 'application/json'
  // Uploaded files mustn't provide scripts or styles for pages on this origin.
  const type = /script|css/i.test(declaredType) ? 'text/plain' : declaredType
  reply.type(type).header('content-security-policy', 'sandbox').header('x-content-type-options', 'nosniff')
  return isText(type) ? data.toString().replaceAll(placeholderOrigin, originOf(request)) : data
}

export function isText(type: string): boolean {
  return /^text\/|json|xml/.test(type)
}
