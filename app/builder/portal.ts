import IdentityManager from 'corvane/IdentityManager'
import type { AppConfig } from 'kesto/AppConfig'
import type Portal from 'kesto/Portal'
import type { PortalItem } from 'kesto/Portal'
import portalUtils from 'kesto/portalUtils'
import enforcePortal from 'kesto/utils/enforcePortal'
import { isEqual } from 'kesto/utils/values'
import withTimeout from 'toolkit/withTimeout'
import { applicationUrl } from './page'

/**
 * Returns an application's portal. If it knows the application, users sign in on the portal's own page, which remembers
 * them after a reload.
 */
export async function getPortal({ portalUrl, appId }: Partial<AppConfig>): Promise<Portal> {
  const portal = portalUtils.getPortal(portalUrl || '/portal')!
  const isRegistered = IdentityManager.findOAuthInfo(portal.portalUrl)
  if (appId && !isRegistered && (await portal.loadSelfInfo()).supportsOAuth) {
    const popupCallbackUrl = new URL('kesto/oauth-callback.html', applicationUrl).href
    IdentityManager.registerOAuthInfos([{ appId, portalUrl: portal.portalUrl, popupCallbackUrl }])
  }
  return portal
}

/** The contents that this page has read from each item, or saved there. */
const knownContents = new Map<string, string[]>()

export function rememberContent(id: string, text: string): void {
  knownContents.set(id, [...(knownContents.get(id) ?? []), text])
}

/** Whether someone else, or another window, has changed the item since this page read or saved it. */
export async function isChangedElsewhere(portal: Portal, id: string): Promise<boolean> {
  const current = await portal.getItemData(id)
  return !knownContents.get(id)?.some((text) => isEqual(JSON.parse(text), current))
}

/** Reads an application from its item. If the portal is on another server, paths on that server become full URLs. */
export async function readItem(portal: Portal, id: string): Promise<AppConfig> {
  const config = await portal.getItemData<AppConfig>(id)
  rememberContent(id, JSON.stringify(config))
  // Users who open the application to publish it sign in at the same portal as before.
  enforcePortal(config, portal.portalUrl)
  const { origin } = new URL(portal.portalUrl)
  if (origin === location.origin) return config
  const completeUrl = (_: string, value: unknown) =>
    typeof value === 'string' && /^\/(server|portal|demo)(\/|$)/.test(value) ? origin + value : value
  return JSON.parse(JSON.stringify(config, completeUrl))
}

/** Public portals have millions of items. */
const maxItems = 1000

/**
 * Lists the items of a type that the user can see, and returns a message if some are missing. `name` is what the
 * message calls them.
 */
export async function findItems(config: AppConfig, type: string, name: string) {
  try {
    const portal = await getPortal(config)
    // Once the portal knows the user, the lists are loaded again.
    IdentityManager.checkSignInStatus(`${portal.portalUrl}/sharing`).catch(() => undefined)
    const query = (start: number) => portal.queryItems({ q: `type:"${type}"`, num: 100, start })
    const first = await query(1)
    const { total, nextStart } = first
    const others: Promise<{ results: PortalItem[] }>[] = []
    // A portal may return fewer items at a time. List those that arrived, even if other requests fail.
    for (let start = nextStart; start > 1 && start <= Math.min(total, maxItems); start += nextStart - 1)
      others.push(withTimeout(30_000, query(start)).catch(() => ({ results: [] })))
    const items = [first, ...(await Promise.all(others))].flatMap(({ results }) => results)
    return {
      items,
      warning: items.length < total ? `Only ${items.length} of ${total} ${name} are listed.` : '',
    }
  } catch (cause) {
    throw new Error(`The ${name} in the portal couldn’t be listed.`, { cause })
  }
}
