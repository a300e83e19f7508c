import type { FastifyInstance } from 'fastify'
import { parametersOf } from '../Endpoints'
import { messagePage } from '../pages/frame'
import sendPage from '../pages/sendPage'
import textsFor from '../pages/textsFor'
import { sendData } from './content'
import { downloadUrlOf, signInUrlFor } from './itemParts'
import type Portal from './Portal'
import { mayRead } from './Portal'
import { sessionUser } from './session'

/** Lets users of the portal's pages download the file of an item. */
export default function registerItemFile(server: FastifyInstance, portal: Portal) {
  server.get('/portal/home/file', async (request, reply) => {
    const { id, error } = parametersOf(request)
    const item = portal.items.find(id)
    const user = sessionUser(portal, request)
    if (item && downloadUrlOf(item) && mayRead(portal, item, user)) {
      const name = encodeURIComponent(item.name!).replace(/['()*]/g, escape)
      reply.header('content-disposition', `attachment; filename*=UTF-8''${name}`)
      return sendData(portal, item, request, reply.header('cache-control', 'no-store'))
    }
    // Don't ask users again who have just canceled signing in.
    if (!user && !error) return reply.redirect(signInUrlFor(request))
    const texts = textsFor(request)
    return sendPage(reply.code(404), messagePage(texts, texts.notFound))
  })
}
