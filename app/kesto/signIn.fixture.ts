import { inject } from 'vitest'
import tokenUtils from './tokenUtils'

/** Signs in to a portal, by default ours, like the sign-in page. */
export default async function signIn(
  account: 'publisher' | 'viewer',
  portalUrl = `${inject('services')}/portal`,
): Promise<void> {
  const { username, password } = inject('accounts')[account]
  const content = { f: 'json', username, password, client: 'referer', referer: location.origin }
  const response = await fetch(`${inject('services')}/portal/sharing/rest/generateToken`, {
    method: 'POST',
    body: new URLSearchParams(content),
  })
  tokenUtils.setPortalUrl(portalUrl)
  await tokenUtils.registerToken((await response.json()).token)
}
