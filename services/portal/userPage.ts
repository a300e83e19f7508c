import type { FastifyInstance, FastifyRequest } from 'fastify'
import { parametersOf } from '../Family'
import frame from '../pages/frame'
import html, { type Markup } from '../pages/html'
import sendPage from '../pages/sendPage'
import type { Item } from './Items'
import { account, fileAt, opensAt, pageOf, signInAddress } from './itemParts'
import type Portal from './Portal'
import { sessionUser } from './session'
import type { User } from './Users'

/** The page that the name of a signed-in user leads to: what is theirs, the latest first. */
export default function registerUserPage(server: FastifyInstance, portal: Portal) {
  server.get('/portal/home/user.html', (request, reply) => {
    const user = sessionUser(portal, request)
    if (user) return sendPage(reply, userPage(portal, request, user))
    // Who doesn't want to sign in isn't asked again.
    return reply.redirect(parametersOf(request).error ? '/portal/' : signInAddress(request))
  })
}

function userPage(portal: Portal, request: FastifyRequest, user: User): string {
  const own = portal.items.all
    .filter(({ owner }) => owner === user.username)
    .sort((a, b) => b.modified - a.modified)
  return frame(
    'My Content',
    html`${account(portal, request)}
    <h1>My Content</h1>
    <p>What you keep in this portal, the latest first.
      Its accounts stand in the settings file of the server.</p>
    <ul class="items">${own.map(card)}</ul>`,
    'sheet',
  )
}

function card(item: Item): Markup {
  const { title, type, modified } = item
  const opens = opensAt(item)
  const file = fileAt(item)
  return html`<li><a href="${pageOf(item)}">${title}</a>
    <p>${type}, ${new Date(modified).toLocaleDateString('en', { dateStyle: 'medium' })}</p>
    ${file && html`<a class="more" href="${file}" aria-label="Download ${title}">Download</a>`}
    ${opens && html`<a class="more" href="${opens}" aria-label="Open ${title}">Open</a>`}</li>`
}
