import type { FastifyInstance, FastifyRequest } from 'fastify'
import { originOf, parametersOf } from '../Endpoints'
import frame, { messagePage } from '../pages/frame'
import html from '../pages/html'
import list from '../pages/list'
import sendPage from '../pages/sendPage'
import textsFor from '../pages/textsFor'
import { type Item, placeholderOrigin } from './Items'
import { account, fileAt, opensAt, pictureOf, signInAddress } from './itemParts'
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
    const advice = !user && html`<a href="${signInAddress(request)}">${texts.signInForMore}</a>`
    return sendPage(reply.code(404), messagePage(texts, texts.notFound, advice))
  })
}

function itemPage(portal: Portal, request: FastifyRequest, item: Item): string {
  const { title, type, owner, snippet, description, accessInformation, licenseInfo, tags } = item
  const texts = textsFor(request)
  const opens = opensAt(item)
  const file = fileAt(item)
  const service = item.url?.startsWith('http') && item.url.replace(placeholderOrigin, originOf(request))
  return frame(
    title,
    html`${account(portal, request)}
    <h1>${title}</h1>
    <p class="soft">${type} · <bdi>${owner}</bdi></p>
    <p>${snippet}</p>
    ${item.thumbnail && html`<img class="picture" src="${pictureOf(portal, request, item)}" alt="">`}
    ${opens && html`<p><a href="${opens}">${texts.open}</a></p>`}
    ${file && html`<p><a href="${file}">${texts.download}</a> <bdi>${item.name}</bdi></p>`}
    <p>${plain(description)}</p>
    ${list([
      [texts.services, service && html`<a href="${service}">${service}</a>`],
      [texts.source, plain(accessInformation)],
      [texts.terms, plain(licenseInfo)],
      [texts.tags, tags.join(', ')],
      [texts.changed, new Date(item.modified).toLocaleDateString(texts.language, { dateStyle: 'long' })],
    ])}`,
    'sheet',
    texts.language,
  )
}

/** Descriptions can contain HTML, but this page only shows their text. */
function plain(markup: string): string {
  return markup.replace(/<[^<>]*>/g, ' ').trim()
}
