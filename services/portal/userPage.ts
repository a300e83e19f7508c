import type { FastifyInstance } from 'fastify'
import { messagePage } from '../pages/frame'
import sendPage from '../pages/sendPage'

/** The page that the name of a signed-in user leads to. */
export default function registerUserPage(server: FastifyInstance) {
  const page = messagePage(
    'Your account',
    'The accounts of this portal stand in the settings file of its server.',
  )
  server.get('/portal/home/user.html', (_, reply) => sendPage(reply, page))
}
