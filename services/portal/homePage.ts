import type { FastifyInstance, FastifyRequest } from 'fastify'
import frame, { portalName } from '../pages/frame'
import html, { type Markup } from '../pages/html'
import sendPage from '../pages/sendPage'
import textsFor, { type Texts } from '../pages/textsFor'
import type { Item } from './Items'
import { appUrlOf, detailsUrlOf, renderAccount, thumbnailUrlOf } from './itemParts'
import type Portal from './Portal'
import { mayRead } from './Portal'
import { sessionUser } from './session'

/** The portal's home page, with its applications, maps, and services. */
export default function registerHomePage(server: FastifyInstance, portal: Portal) {
  for (const path of ['/portal', '/portal/home', '/portal/home/index.html']) {
    server.get(path, (request, reply) => sendPage(reply, homePage(portal, request)))
  }
}

function homePage(portal: Portal, request: FastifyRequest): string {
  const texts = textsFor(request)
  const user = sessionUser(portal, request)
  const visible = portal.items.all.filter((item) => mayRead(portal, item, user))
  const ofType = (type: string) => visible.filter((item) => item.type === type)
  const isBaseMap = ({ groups }: Item) => groups.includes('basemaps')
  const maps = ofType('Web Map')
  const section = (title: string, items: Item[]) =>
    items.length > 0 &&
    html`<h2>${title}</h2>
      <ul class="items">${items.map((item) => card(portal, request, item, texts))}</ul>`
  return frame(
    portalName,
    html`${renderAccount(portal, request)}
    <h1>${new Intl.ListFormat(texts.language).format([texts.maps, texts.applications])}</h1>
    ${!user && html`<p>${texts.signInForMore}</p>`}
    ${section(texts.applications, ofType('Web Mapping Application'))}
    ${section(
      texts.maps,
      maps.filter((map) => !isBaseMap(map)),
    )}
    ${section(texts.baseMaps, maps.filter(isBaseMap))}
    <h2>${texts.services}</h2>
    <ul>${['/server/rest/services', '/demo/server/rest/services'].map((path) => html`<li><a href="${path}">${path}</a></li>`)}</ul>`,
    'sheet',
    texts.language,
  )
}

function card(portal: Portal, request: FastifyRequest, item: Item, texts: Texts): Markup {
  const { title, snippet, thumbnail } = item
  const image = thumbnail && html`<img src="${thumbnailUrlOf(portal, request, item)}" alt="" loading="lazy">`
  return html`<li><a href="${appUrlOf(item)}">${image}${title}</a>
    <p>${snippet}</p>
    <a class="more" href="${detailsUrlOf(item)}"
      aria-label="${texts.details}: ${title}">${texts.details}</a></li>`
}
