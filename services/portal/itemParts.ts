import type { FastifyRequest } from 'fastify'
import { originOf } from '../Endpoints'
import html, { type Markup } from '../pages/html'
import textsFor from '../pages/textsFor'
import type { Item } from './Items'
import { portalClientId } from './oauth'
import type Portal from './Portal'
import { sessionUser } from './session'

/** The keyword of items that aren't web maps, but contain one that shows them. */
export const onlineMapKeyword = 'Online Map'

/** The URL that opens an item in the application, if it can be opened. */
export function appUrlOf({ id, type, typeKeywords }: Item): string | undefined {
  if (type === 'Web Map' || (type === 'Feature Service' && typeKeywords.includes(onlineMapKeyword)))
    return `/?config=configs/map.json&${new URLSearchParams({ itemid: id })}`
  // Only under the portal's URL does the application know who is signed in.
  if (type === 'Web Mapping Application') return `/portal/apps/panelview/?${new URLSearchParams({ id })}`
  return undefined
}

/** The URL for downloading an item's file, if it has one. */
export function downloadUrlOf({ id, name, dataType }: Item): string | undefined {
  return name && dataType ? `/portal/home/file?${new URLSearchParams({ id })}` : undefined
}

export function detailsUrlOf({ id }: Item): string {
  return `/portal/home/item.html?${new URLSearchParams({ id })}`
}

/** The URL of an item's thumbnail. Unless the item is public, it includes a token that only works on these pages. */
export function thumbnailUrlOf(
  portal: Portal,
  request: FastifyRequest,
  { id, thumbnail, access }: Item,
): string {
  const path = `/portal/sharing/rest/content/items/${encodeURIComponent(id)}/info/${thumbnail}`
  const user = access === 'public' ? undefined : sessionUser(portal, request)
  if (!user) return path
  const expires = Date.now() + 10 * 60_000
  const grant = { use: 'access' as const, username: user.username, referer: originOf(request), expires }
  return `${path}?${new URLSearchParams({ token: portal.tokens.issue(grant) })}`
}

/** The signed-in user and a button to sign out, or a link to sign in. */
export function renderAccount(portal: Portal, request: FastifyRequest): Markup {
  const texts = textsFor(request)
  const user = sessionUser(portal, request)
  return user
    ? html`<form class="account" method="post" action="/portal/sharing/rest/oauth2/signout">
        ${user.fullName} · <a href="/portal/home/user.html">${texts.myContent}</a> ·
        <input type="hidden" name="redirect_uri" value="${originOf(request) + request.url}">
        <button>${texts.signOut}</button></form>`
    : html`<p class="account"><a href="${signInUrlFor(request)}">${texts.signIn}</a></p>`
}

/** The URL of the sign-in page, which leads back to the current page. */
export function signInUrlFor(request: FastifyRequest): string {
  const parameters = {
    client_id: portalClientId,
    redirect_uri: originOf(request) + request.url,
    response_type: 'none',
  }
  return `/portal/sharing/rest/oauth2/authorize?${new URLSearchParams(parameters)}`
}
