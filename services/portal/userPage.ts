import type { FastifyInstance, FastifyRequest } from 'fastify'
import { parametersOf } from '../Endpoints'
import frame from '../pages/frame'
import html, { type Markup } from '../pages/html'
import sendPage from '../pages/sendPage'
import textsFor, { type Texts } from '../pages/textsFor'
import type { Item } from './Items'
import { appUrlOf, detailsUrlOf, downloadUrlOf, renderAccount, signInUrlFor } from './itemParts'
import type Portal from './Portal'
import { sessionUser } from './session'
import type { User } from './Users'

/** The page with the signed-in user's items, the latest first. */
export default function registerUserPage(server: FastifyInstance, portal: Portal) {
  server.get('/portal/home/user.html', (request, reply) => {
    const user = sessionUser(portal, request)
    if (user) return sendPage(reply, userPage(portal, request, user))
    // Don't ask users again who have just canceled signing in.
    return reply.redirect(parametersOf(request).error ? '/portal/' : signInUrlFor(request))
  })
}

function userPage(portal: Portal, request: FastifyRequest, user: User): string {
  const texts = textsFor(request)
  const items = portal.items.all
    .filter(({ owner }) => owner === user.username)
    .sort((a, b) => b.modified - a.modified)
  return frame(
    texts.myContent,
    html`${renderAccount(portal, request)}
    <h1>${texts.myContent}</h1>
    <ul class="items">${items.map((item) => card(item, texts))}</ul>`,
    'sheet',
    texts.language,
  )
}

function card(item: Item, texts: Texts): Markup {
  const { title, type, modified } = item
  const appUrl = appUrlOf(item)
  const downloadUrl = downloadUrlOf(item)
  return html`<li><a href="${detailsUrlOf(item)}">${title}</a>
    <p>${type}, ${new Date(modified).toLocaleDateString(texts.language, { dateStyle: 'medium' })}</p>
    ${downloadUrl && html`<a class="more" href="${downloadUrl}" aria-label="${texts.download}: ${title}">${texts.download}</a>`}
    ${appUrl && html`<a class="more" href="${appUrl}" aria-label="${texts.open}: ${title}">${texts.open}</a>`}</li>`
}
