import type { FastifyInstance, FastifyRequest } from 'fastify'
import frame from '../pages/frame'
import html, { type Markup } from '../pages/html'
import sendPage from '../pages/sendPage'
import type { Item } from './Items'
import { account, opensAt, pageOf, pictureOf } from './itemParts'
import type Portal from './Portal'
import { mayRead } from './Portal'
import { sessionUser } from './session'

/** What people find at the portal's own address: its applications and maps, to be opened. */
export default function registerHomePage(server: FastifyInstance, portal: Portal) {
  for (const path of ['/portal', '/portal/home', '/portal/home/index.html']) {
    server.get(path, (request, reply) => sendPage(reply, homePage(portal, request)))
  }
}

function homePage(portal: Portal, request: FastifyRequest): string {
  const user = sessionUser(portal, request)
  const seen = portal.items.all.filter((item) => mayRead(portal, item, user))
  const ofType = (type: string) => seen.filter((item) => item.type === type)
  const isBaseMap = ({ groups }: Item) => groups.includes('basemaps')
  const maps = ofType('Web Map')
  const section = (title: string, items: Item[]) =>
    items.length > 0 &&
    html`<h2>${title}</h2>
      <ul class="items">${items.map((item) => card(portal, request, item))}</ul>`
  return frame(
    'Demonstration Portal',
    html`${account(portal, request)}
    <h1>Maps and applications</h1>
    <p>Choose one to open it. ${!user && 'Sign in to see what is shared with you as well.'}</p>
    ${section('Applications', ofType('Web Mapping Application'))}
    ${section(
      'Maps',
      maps.filter((map) => !isBaseMap(map)),
    )}
    ${section('Base maps', maps.filter(isBaseMap))}
    <h2>Data</h2>
    <p>The <a href="/server/rest/services">services</a> and the
      <a href="/demo/server/rest/services">hosted services</a> that these maps are made of.</p>`,
    'sheet',
  )
}

function card(portal: Portal, request: FastifyRequest, item: Item): Markup {
  const { title, snippet, thumbnail } = item
  const picture = thumbnail && html`<img src="${pictureOf(portal, request, item)}" alt="" loading="lazy">`
  return html`<li><a href="${opensAt(item)}">${picture}${title}</a>
    <p>${snippet}</p>
    <a class="more" href="${pageOf(item)}"
      aria-label="About ${title}">About</a></li>`
}
