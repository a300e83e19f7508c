import IdentityManager from 'corvane/IdentityManager'
import type { AppConfig } from 'kesto/AppConfig'
import type Portal from 'kesto/Portal'
import type { PortalItem } from 'kesto/Portal'
import portalUtils from 'kesto/portalUtils'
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

/** An application as its item has it. What lies on the portal's server is named by its path there, and whole elsewhere. */
export async function readItem(portal: Portal, id: string): Promise<AppConfig> {
  const config = await portal.getItemData<AppConfig>(id)
  const { origin } = new URL(portal.portalUrl)
  if (origin === location.origin) return config
  const complete = (_: string, value: unknown) =>
    typeof value === 'string' && /^\/(server|portal|demo)(\/|$)/.test(value) ? origin + value : value
  return JSON.parse(JSON.stringify(config, complete))
}

/** What a portal has of a type for whoever is signed in; `name` tells whoever misses it. */
export async function search(config: AppConfig, type: string, name: string): Promise<PortalItem[]> {
  try {
    const portal = await portalOf(config)
    // Once the portal knows who asks, the lists are made anew.
    IdentityManager.checkSignInStatus(`${portal.portalUrl}/sharing`).catch(() => undefined)
    return (await portal.queryItems({ q: `type:"${type}"`, num: 100 })).results
  } catch (cause) {
    throw new Error(`The portal doesn’t list its ${name}.`, { cause })
  }
}
