import type { FastifyInstance } from 'fastify'
import { parametersOf } from '../Family'
import type Portal from './Portal'
import { escaped, frame, messagePage } from './pages'

/** The page that links to an item lead to. */
export default function registerItemPage(server: FastifyInstance, portal: Portal) {
  server.get('/portal/home/item.html', (request, reply) => {
    const item = portal.items.find(parametersOf(request).id)
    reply.type('text/html; charset=utf-8')
    if (item?.access !== 'public') {
      return reply.code(404).send(messagePage('Not found', 'There is no such public item.'))
    }
    const { id, title, type, owner, snippet, thumbnail } = item
    const picture = `../sharing/rest/content/items/${id}/info/${thumbnail}`
    const opens = { 'Web Map': `../../?itemid=${id}`, 'Web Mapping Application': `../../?id=${id}` }[type]
    return reply.send(
      frame(
        title,
        `<h1>${escaped(title)}</h1>
        <p class="host">${escaped(type)} by ${escaped(owner)}</p>
        ${thumbnail ? `<img src="${escaped(picture)}" alt="">` : ''}
        <p>${escaped(snippet)}</p>
        ${opens ? `<p><a href="${escaped(opens)}">Open</a></p>` : ''}`,
      ),
    )
  })
}
