import IdentityManager from 'corvane/IdentityManager'
import type { AppConfig } from 'kesto/AppConfig'
import type Portal from 'kesto/Portal'
import type { PortalItem } from 'kesto/Portal'
import portalUtils from 'kesto/portalUtils'
import keepPortal from 'kesto/utils/keepPortal'
import { isEqual } from 'kesto/utils/values'
import withTimeout from 'toolkit/withTimeout'
import { application } from './page'

/**
 * An application's portal. People sign in on its own page, which knows them again after a reload, as far as it knows
 * the application.
 */
export async function portalOf({ portalUrl, appId }: Partial<AppConfig>): Promise<Portal> {
  const portal = portalUtils.getPortal(portalUrl || '/portal')!
  const isKnown = IdentityManager.findOAuthInfo(portal.portalUrl)
  if (appId && !isKnown && (await portal.loadSelfInfo()).supportsOAuth) {
    const popupCallbackUrl = new URL('kesto/oauth-callback.html', application).href
    IdentityManager.registerOAuthInfos([{ appId, portalUrl: portal.portalUrl, popupCallbackUrl }])
  }
  return portal
}

/** What this page has read from an item or sent there. */
const known = new Map<string, string[]>()

export function noteKnown(id: string, text: string): void {
  known.set(id, [...(known.get(id) ?? []), text])
}

/** Whether somebody else, or another window, has stored something there since. */
export async function isChangedElsewhere(portal: Portal, id: string): Promise<boolean> {
  const there = await portal.getItemData(id)
  return !known.get(id)?.some((text) => isEqual(JSON.parse(text), there))
}

/** An application as its item has it. What lies on the portal's server is named by its path there, and whole elsewhere. */
export async function readItem(portal: Portal, id: string): Promise<AppConfig> {
  const config = await portal.getItemData<AppConfig>(id)
  noteKnown(id, JSON.stringify(config))
  // Whoever opens it to publish it signs in where they did before.
  keepPortal(config, portal.portalUrl)
  const { origin } = new URL(portal.portalUrl)
  if (origin === location.origin) return config
  const complete = (_: string, value: unknown) =>
    typeof value === 'string' && /^\/(server|portal|demo)(\/|$)/.test(value) ? origin + value : value
  return JSON.parse(JSON.stringify(config, complete))
}

/** Portals that everybody shares have millions. */
const most = 1000

/** What a portal has of a type for whoever is signed in, and a word where that isn't all; `name` tells what is missed. */
export async function search(config: AppConfig, type: string, name: string) {
  try {
    const portal = await portalOf(config)
    // Once the portal knows who asks, the lists are made anew.
    IdentityManager.checkSignInStatus(`${portal.portalUrl}/sharing`).catch(() => undefined)
    const ask = (start: number) => portal.queryItems({ q: `type:"${type}"`, num: 100, start })
    const first = await ask(1)
    const { total, nextStart } = first
    const others: Promise<{ results: PortalItem[] }>[] = []
    // A portal may answer fewer at once. Those that came are listed, whatever becomes of the others.
    for (let start = nextStart; start > 1 && start <= Math.min(total, most); start += nextStart - 1)
      others.push(withTimeout(30_000, ask(start)).catch(() => ({ results: [] })))
    const items = [first, ...(await Promise.all(others))].flatMap(({ results }) => results)
    return {
      items,
      missing: items.length < total ? `Only ${items.length} of ${total} ${name} are listed.` : '',
    }
  } catch (cause) {
    throw new Error(`The ${name} in the portal couldn’t be listed.`, { cause })
  }
}
