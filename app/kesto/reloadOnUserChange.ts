import IdentityManager from 'corvane/IdentityManager'
import Loading from 'toolkit/Loading'
import make from 'toolkit/make'
import openChannel from 'toolkit/openChannel'
import topic from 'toolkit/topic'
import Message from './controls/Message'
import portalUrlUtils from './portalUrlUtils'
import reopenPage, { collectPageState, reopened } from './reopenPage'
import tokenUtils from './tokenUtils'

/** The message that tells the application's other pages in this browser which user has left. */
interface UserChange {
  portalUrl: string
  userId: string
  who: 'nobody' | 'known'
}

const channelName = 'pfb_user'

/**
 * Gives each user a new page, because nobody else should see or undo what they did. The page is reloaded when its user
 * has signed out or another one has signed in, on any page of this browser.
 */
export default function reloadOnUserChange(): void {
  const userChannel = openChannel(channelName)
  // Don't ask about unsaved changes: they are kept for the user who made them, and nobody else can decide about them.
  // This listener has to be the first one.
  window.addEventListener('beforeunload', (event) => isLeaving && event.stopImmediatePropagation(), {
    capture: true,
  })
  let userId = ''
  topic.subscribe('userSignIn', (credential) => {
    userId = credential.userId?.toLowerCase() ?? ''
  })
  const notifyOtherPages = (who: UserChange['who']) =>
    userChannel?.postMessage({ portalUrl: tokenUtils.getPortalUrl(), userId, who } satisfies UserChange)

  IdentityManager.reloadForNextUser = (server) => {
    notifyOtherPages(server ? 'known' : 'nobody')
    if (!server) return leavePage('nobody', () => IdentityManager.endSessions())
    leavePage(portalUrlUtils.isSamePortalUrl(server, tokenUtils.getPortalUrl()) ? 'asked' : 'known')
  }
  // Many users sign out and close the window right away.
  window.addEventListener('pagehide', () => void IdentityManager.endSessions().catch(() => {}))
  userChannel?.addEventListener('message', ({ data }) => isAboutCurrentUser(data) && leavePage(data.who))
  if (!reopened?.who) return
  const { who, problem } = reopened
  const handle = topic.subscribe('mapLoaded', () => {
    handle.remove()
    if (problem) new Message({ text: problem })
    if (who === 'asked') tokenUtils.signInPortal(tokenUtils.getPortalUrl()).catch(() => {})
  })
}

/** In the builder, the page stays as it is, including unsaved changes. The next save asks the author to sign in. */
export function handleSignOuts(): void {
  const userChannel = openChannel(channelName)
  userChannel?.addEventListener(
    'message',
    ({ data }) => isAboutCurrentUser(data) && IdentityManager.destroyCredentials(),
  )
}

/** Whether the message is about the user who is signed in here. */
function isAboutCurrentUser({ portalUrl, userId }: UserChange): boolean {
  const { userId: currentUserId } = tokenUtils.getPortalCredential(portalUrl) ?? {}
  return !!currentUserId && currentUserId.toLowerCase() === userId
}

let isLeaving = false

/** Hides and disables the page at once, however long it takes until the new one can be loaded. */
function leavePage(who: 'nobody' | 'known' | 'asked', beforeReload = async () => {}): void {
  if (isLeaving) return
  isLeaving = true
  const state = collectPageState()
  const signOutPromise = IdentityManager.signOutLocally()
  const page = document.getElementById(kestoConfig.mainPageId)!
  page.inert = true
  page.style.opacity = '0'
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove()
  const container = make('div')
  Object.assign(container.style, { position: 'fixed', inset: '0' })
  document.body.append(container)
  const waitForPage = async (signal: AbortSignal) => {
    await signOutPromise
    while (!(await isPageReachable())) await new Promise((resolve) => setTimeout(resolve, 3000))
    signal.throwIfAborted()
    return beforeReload().then(
      () => undefined,
      ({ message }: Error) => message,
    )
  }
  void new Loading(container, waitForPage, (problem) => reopenPage({ ...state, who, problem })).run()
}

/** Whether the page can be loaded. If not, reloading it would show nothing at all. */
async function isPageReachable(): Promise<boolean> {
  const options: RequestInit = { cache: 'no-store', signal: AbortSignal.timeout(20_000) }
  const response = await fetch(location.href, options).catch(() => null)
  return !!response?.ok
}
