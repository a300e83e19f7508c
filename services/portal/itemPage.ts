import type { FastifyInstance, FastifyRequest } from 'fastify'
import { originOf, parametersOf } from '../Family'
import frame, { messagePage } from '../pages/frame'
import html from '../pages/html'
import list from '../pages/list'
import sendPage from '../pages/sendPage'
import { home, type Item } from './Items'
import { account, fileAt, opensAt, pictureOf, signInAddress } from './itemParts'
import type Portal from './Portal'
import { mayRead } from './Portal'
import { sessionUser } from './session'

/** The page that links to an item lead to. */
export default function registerItemPage(server: FastifyInstance, portal: Portal) {
  server.get('/portal/home/item.html', (request, reply) => {
    const item = portal.items.find(parametersOf(request).id)
    const user = sessionUser(portal, request)
    if (item && mayRead(portal, item, user)) return sendPage(reply, itemPage(portal, request, item))
    if (user) return sendPage(reply.code(404), messagePage('Not found', 'There is no such item for you.'))
    const advice = html`<h1>Not found</h1><p>There is no such public item.</p>
      <p><a href="${signInAddress(request)}">Sign in</a> to see what is yours or shared with you.</p>`
    return sendPage(reply.code(404), frame('Not found', advice))
  })
}

function itemPage(portal: Portal, request: FastifyRequest, item: Item): string {
  const { title, type, owner, snippet, description, accessInformation, licenseInfo, tags } = item
  const opens = opensAt(item)
  const file = fileAt(item)
  const service = item.url?.startsWith('http') && item.url.replace(home, originOf(request))
  return frame(
    title,
    html`${account(portal, request)}
    <h1>${title}</h1>
    <p class="soft">${type} by ${owner}</p>
    <p>${snippet}</p>
    ${item.thumbnail && html`<img class="picture" src="${pictureOf(portal, request, item)}" alt="">`}
    ${opens && html`<p><a href="${opens}">Open</a></p>`}
    ${file && html`<p><a href="${file}">Download ${item.name}</a></p>`}
    ${service && html`<p><a href="${service}">Look at the service</a></p>`}
    <p>${plain(description)}</p>
    ${list([
      ['Source', plain(accessInformation)],
      ['Terms of use', plain(licenseInfo)],
      ['Tags', tags.join(', ')],
      ['Changed', new Date(item.modified).toLocaleDateString('en', { dateStyle: 'long' })],
    ])}`,
    'sheet',
  )
}

/** Descriptions come with markup of their own; here their words are enough. */
function plain(markup: string): string {
  return markup.replace(/<[^<>]*>/g, ' ').trim()
}
