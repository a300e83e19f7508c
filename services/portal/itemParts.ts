import type { FastifyRequest } from 'fastify'
import { originOf } from '../Endpoints'
import html, { type Markup } from '../pages/html'
import textsFor from '../pages/textsFor'
import type { Item } from './Items'
import { ownPages } from './oauth'
import type Portal from './Portal'
import { sessionUser } from './session'

/** What items say that aren't web maps, but hold one that shows them. */
export const asMap = 'Online Map'

/** Where the application shows an item, if it can. */
export function opensAt({ id, type, typeKeywords }: Item): string | undefined {
  if (type === 'Web Map' || (type === 'Feature Service' && typeKeywords.includes(asMap)))
    return `/?config=configs/map.json&${new URLSearchParams({ itemid: id })}`
  // Only below the portal's own address does it know who is there.
  if (type === 'Web Mapping Application') return `/portal/apps/panelview/?${new URLSearchParams({ id })}`
  return undefined
}

/** Where an item's file can be had, if it is one. */
export function fileAt({ id, name, dataType }: Item): string | undefined {
  return name && dataType ? `/portal/home/file?${new URLSearchParams({ id })}` : undefined
}

/** The page about an item. */
export function pageOf({ id }: Item): string {
  return `/portal/home/item.html?${new URLSearchParams({ id })}`
}

/** The address of an item's picture; one that isn't public comes with a token for this page alone. */
export function pictureOf(portal: Portal, request: FastifyRequest, { id, thumbnail, access }: Item): string {
  const path = `/portal/sharing/rest/content/items/${encodeURIComponent(id)}/info/${thumbnail}`
  const user = access === 'public' ? undefined : sessionUser(portal, request)
  if (!user) return path
  const expires = Date.now() + 10 * 60_000
  const grant = { use: 'access' as const, username: user.username, referer: originOf(request), expires }
  return `${path}?${new URLSearchParams({ token: portal.tokens.issue(grant) })}`
}

/** Who looks at the page, and the way to sign in or out. */
export function account(portal: Portal, request: FastifyRequest): Markup {
  const texts = textsFor(request)
  const user = sessionUser(portal, request)
  return user
    ? html`<form class="account" method="post" action="/portal/sharing/rest/oauth2/signout">
        ${user.fullName} · <a href="/portal/home/user.html">${texts.myContent}</a> ·
        <input type="hidden" name="redirect_uri" value="${originOf(request) + request.url}">
        <button>${texts.signOut}</button></form>`
    : html`<p class="account"><a href="${signInAddress(request)}">${texts.signIn}</a></p>`
}

/** Where somebody signs in to come back to this page. */
export function signInAddress(request: FastifyRequest): string {
  const back = { client_id: ownPages, redirect_uri: originOf(request) + request.url, response_type: 'none' }
  return `/portal/sharing/rest/oauth2/authorize?${new URLSearchParams(back)}`
}
