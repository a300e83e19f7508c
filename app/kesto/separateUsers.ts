import IdentityManager from 'corvane/IdentityManager'
import Loading from 'toolkit/Loading'
import make from 'toolkit/make'
import openChannel from 'toolkit/openChannel'
import topic from 'toolkit/topic'
import Message from './controls/Message'
import portalUrlUtils from './portalUrlUtils'
import reopenPage, { reopened, stateOfPage } from './reopenPage'
import tokenUtils from './tokenUtils'

/** Tells the browser's other pages whose page this was. */
interface Farewell {
  portalUrl: string
  userId: string
  who: 'nobody' | 'known'
}

const channel = 'pfb_user'

/**
 * Gives each user a page of their own: what was typed and done in one, and can be undone there, is nobody else's. So
 * it is loaded anew when its user has signed out or another one has signed in, on whatever page of this browser.
 */
export default function separateUsers(): void {
  const pages = openChannel(channel)
  // What isn't saved is kept for whoever made it, who may be gone: nobody else can answer for them. Of those who hear
  // that a page is left, this is the first.
  window.addEventListener('beforeunload', (event) => isLeft && event.stopImmediatePropagation(), {
    capture: true,
  })
  let userId = ''
  topic.subscribe('userSignIn', (credential) => {
    userId = credential.userId?.toLowerCase() ?? ''
  })
  const tellOthers = (who: Farewell['who']) =>
    pages?.postMessage({ portalUrl: tokenUtils.getPortalUrl(), userId, who } satisfies Farewell)

  IdentityManager.handOver = (server) => {
    tellOthers(server ? 'known' : 'nobody')
    if (!server) return leavePage('nobody', () => IdentityManager.endSessions())
    leavePage(portalUrlUtils.isSamePortalUrl(server, tokenUtils.getPortalUrl()) ? 'asked' : 'known')
  }
  // Many sign out and close the window at once.
  window.addEventListener('pagehide', () => void IdentityManager.endSessions().catch(() => {}))
  pages?.addEventListener('message', ({ data }) => isOurs(data) && leavePage(data.who))
  if (!reopened?.who) return
  const { who, problem } = reopened
  const handle = topic.subscribe('mapLoaded', () => {
    handle.remove()
    if (problem) new Message({ text: problem })
    if (who === 'asked') tokenUtils.signInPortal(tokenUtils.getPortalUrl()).catch(() => {})
  })
}

/** An author's page stays as it is, with what isn't saved yet; whoever saves it next is asked who they are. */
export function followSignOuts(): void {
  const pages = openChannel(channel)
  pages?.addEventListener('message', ({ data }) => isOurs(data) && IdentityManager.destroyCredentials())
}

/** Whether it was the one who is signed in here. */
function isOurs({ portalUrl, userId }: Farewell): boolean {
  const { userId: own } = tokenUtils.getPortalCredential(portalUrl) ?? {}
  return !!own && own.toLowerCase() === userId
}

let isLeft = false

/** From here on nobody sees or uses the page, however long the next one takes. */
function leavePage(who: 'nobody' | 'known' | 'asked', last = async () => {}): void {
  if (isLeft) return
  isLeft = true
  const state = stateOfPage()
  const leaving = IdentityManager.leave()
  const page = document.getElementById(kestoConfig.mainPageId)!
  page.inert = true
  page.style.opacity = '0'
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove()
  const place = make('div')
  Object.assign(place.style, { position: 'fixed', inset: '0' })
  document.body.append(place)
  const end = async (signal: AbortSignal) => {
    await leaving
    while (!(await isWithinReach())) await new Promise((resolve) => setTimeout(resolve, 3000))
    signal.throwIfAborted()
    return last().then(
      () => undefined,
      ({ message }: Error) => message,
    )
  }
  void new Loading(place, end, (problem) => reopenPage({ ...state, who, problem })).run()
}

/** Otherwise the browser would show nothing at all. */
async function isWithinReach(): Promise<boolean> {
  const options: RequestInit = { cache: 'no-store', signal: AbortSignal.timeout(20_000) }
  const answer = await fetch(location.href, options).catch(() => null)
  return !!answer?.ok
}
