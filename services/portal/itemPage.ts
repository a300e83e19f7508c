import type { FastifyInstance, FastifyRequest } from 'fastify'
import { originOf, parametersOf } from '../Endpoints'
import frame, { messagePage } from '../pages/frame'
import html from '../pages/html'
import list from '../pages/list'
import sendPage from '../pages/sendPage'
import textsFor from '../pages/textsFor'
import { type Item, placeholderOrigin } from './Items'
import { appUrlOf, downloadUrlOf, renderAccount, signInUrlFor, thumbnailUrlOf } from './itemParts'
import type Portal from './Portal'
import { mayRead } from './Portal'
import { sessionUser } from './session'

/** The details page of an item. */
export default function registerItemPage(server: FastifyInstance, portal: Portal) {
  server.get('/portal/home/item.html', (request, reply) => {
    const item = portal.items.find(parametersOf(request).id)
    const user = sessionUser(portal, request)
    if (item && mayRead(portal, item, user)) return sendPage(reply, itemPage(portal, request, item))
    const texts = textsFor(request)
    const signInLink = !user && html`<a href="${signInUrlFor(request)}">${texts.signInForMore}</a>`
    return sendPage(reply.code(404), messagePage(texts, texts.notFound, signInLink))
  })
}

function itemPage(portal: Portal, request: FastifyRequest, item: Item): string {
  const { title, type, owner, snippet, description, accessInformation, licenseInfo, tags } = item
  const texts = textsFor(request)
  const appUrl = appUrlOf(item)
  const downloadUrl = downloadUrlOf(item)
  const serviceUrl = item.url?.startsWith('http') && item.url.replace(placeholderOrigin, originOf(request))
  return frame(
    title,
    html`${renderAccount(portal, request)}
    <h1>${title}</h1>
    <p class="soft">${type} · <bdi>${owner}</bdi></p>
    <p>${snippet}</p>
    ${item.thumbnail && html`<img class="picture" src="${thumbnailUrlOf(portal, request, item)}" alt="">`}
    ${appUrl && html`<p><a href="${appUrl}">${texts.open}</a></p>`}
    ${downloadUrl && html`<p><a href="${downloadUrl}">${texts.download}</a> <bdi>${item.name}</bdi></p>`}
    <p>${stripTags(description)}</p>
    ${list([
      [texts.services, serviceUrl && html`<a href="${serviceUrl}">${serviceUrl}</a>`],
      [texts.source, stripTags(accessInformation)],
      [texts.terms, stripTags(licenseInfo)],
      [texts.tags, tags.join(', ')],
      [texts.changed, new Date(item.modified).toLocaleDateString(texts.language, { dateStyle: 'long' })],
    ])}`,
    'sheet',
    texts.language,
  )
}

/** Descriptions can contain HTML, but this page only shows their text. */
function stripTags(markup: string): string {
  return markup.replace(/<[^<>]*>/g, ' ').trim()
}
