import IdentityManager from 'corvane/IdentityManager'
import topic from 'toolkit/topic'
import portalUrlUtils from './portalUrlUtils'
import reopenPage, { reopened } from './reopenPage'
import tokenUtils from './tokenUtils'

/**
 * Gives each user a page of their own: what was typed and done in one, and can be undone there, is nobody else's. So
 * it is loaded anew when its user has signed out or another one has signed in, on whatever page of this browser.
 */
export default function separateUsers(): void {
  const pages = new BroadcastChannel('pfb_user')
  const change = async (server = '') => {
    await IdentityManager.leave()
    while (!(await isWithinReach())) await new Promise((resolve) => setTimeout(resolve, 3000))
    reopenPage({ asksWho: portalUrlUtils.isSamePortalUrl(server, tokenUtils.getPortalUrl()) })
  }
  IdentityManager.handOver = (server) => {
    pages.postMessage(tokenUtils.getPortalUrl())
    void change(server)
  }
  pages.onmessage = ({ data: portalUrl }) => {
    const isMeant = portalUrlUtils.isSamePortalUrl(portalUrl, tokenUtils.getPortalUrl())
    if (isMeant && IdentityManager.credentials.length) void change()
  }
  if (!reopened?.asksWho) return
  const handle = topic.subscribe('mapLoaded', () => {
    handle.remove()
    tokenUtils.signInPortal(tokenUtils.getPortalUrl()).catch(() => {})
  })
}

/** Otherwise the browser would show nothing at all. */
async function isWithinReach(): Promise<boolean> {
  const options: RequestInit = { cache: 'no-store', signal: AbortSignal.timeout(20_000) }
  const answer = await fetch(location.href, options).catch(() => null)
  return !!answer?.ok
}
