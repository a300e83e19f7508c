import IdentityManager from 'corvane/IdentityManager'
import Loading from 'toolkit/Loading'
import make from 'toolkit/make'
import openChannel from 'toolkit/openChannel'
import topic from 'toolkit/topic'
import Message from './controls/Message'
import portalUrlUtils from './portalUrlUtils'
import reopenPage, { reopened, stateOfPage } from './reopenPage'
import tokenUtils from './tokenUtils'

/** Tells the browser's other pages which user has left. */
interface Farewell {
  portalUrl: string
  userId: string
  who: 'nobody' | 'known'
}

const channel = 'pfb_user'

/**
 * Gives each user a new page, because nobody else should see or undo what they did. The page is reloaded when its user
 * has signed out or another one has signed in, on any page of this browser.
 */
export default function separateUsers(): void {
  const pages = openChannel(channel)
  // Don't ask about unsaved changes: they are kept for the user who made them, and nobody else can decide about them.
  // This listener has to be the first one.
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
  // Many users sign out and close the window right away.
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

/** In the builder, the page stays as it is, including unsaved changes. The next save asks the author to sign in. */
export function followSignOuts(): void {
  const pages = openChannel(channel)
  pages?.addEventListener('message', ({ data }) => isOurs(data) && IdentityManager.destroyCredentials())
}

/** Whether the message is about the user who is signed in here. */
function isOurs({ portalUrl, userId }: Farewell): boolean {
  const { userId: own } = tokenUtils.getPortalCredential(portalUrl) ?? {}
  return !!own && own.toLowerCase() === userId
}

let isLeft = false

/** Hides and disables the page at once, however long it takes until the new one can be loaded. */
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

/** Whether the page can be loaded. If not, reloading it would show nothing at all. */
async function isWithinReach(): Promise<boolean> {
  const options: RequestInit = { cache: 'no-store', signal: AbortSignal.timeout(20_000) }
  const answer = await fetch(location.href, options).catch(() => null)
  return !!answer?.ok
}
