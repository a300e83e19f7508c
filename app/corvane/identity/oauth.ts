import appUrl from 'toolkit/appUrl'
import { locale } from 'toolkit/locale'
import make from 'toolkit/make'
import { encodeParameters } from '../io/parameters'
import { prepare, send } from '../io/send'
import jsapi from '../nls/jsapi'
import type Credential from './Credential'
import { SignInCancelled } from './SignInCancelled'
import { rootUrl } from './servers'

/** An application that is registered with a portal, and how its users sign in there. */
export interface OAuthInfo {
  appId: string
  portalUrl: string
  /** Minutes until the token expires. */
  expiration?: number
  authNamespace?: string
  popup?: boolean
  /** The page that the portal redirects to. It passes its fragment to `setOAuthResponseHash`. */
  popupCallbackUrl?: string
}

/** The portal's response, from the fragment of the callback page. */
export interface Grant {
  token: string
  userId?: string
  ssl: boolean
  expires?: number
}

/** Requests to a portal's pages without a response so far, by the secret that the response will contain. */
const pending = new Map<string, (answer: URLSearchParams) => void>()

/** Milliseconds for a portal to respond without user input. */
const patience = 5000

let asking: Window | null = null

/** Opens the portal's sign-in page. Null if the browser doesn't open a window without a click. */
export function openSignIn(info: OAuthInfo): Promise<Grant> | null {
  const state = secret()
  const popup = openWindow(signInPage(info, state), state)
  asking = popup
  return popup && answerTo(state, (giveUp) => whenClosed(popup, giveUp)).then(grantIn)
}

/** Brings the sign-in window to the front, because a click on the page puts it in the background. */
export function showSignIn(): void {
  if (!asking?.closed) asking?.focus()
}

/** Asks the portal in a hidden frame whether it recognizes the user. Rejects if it doesn't. */
export async function signInQuietly(info: OAuthInfo): Promise<Grant> {
  const state = secret()
  const frame = document.createElement('iframe')
  frame.hidden = true
  frame.src = signInPage(info, state, { prompt: 'none' })
  document.body.append(frame)
  try {
    const answer = answerTo(state, (giveUp) => {
      // A page that has loaded, but doesn't respond, is waiting for input. The user can't see it.
      frame.addEventListener('load', () => setTimeout(giveUp, 500))
      return whenTimeIsUp(giveUp)
    })
    return grantIn(await answer)
  } finally {
    frame.remove()
  }
}

/** Ends the user's session at the portal, so that the next sign-in requires the password again. */
export async function endSession(info: OAuthInfo, credential: Credential): Promise<void> {
  const url = credential.secure(`${rootUrl(info.portalUrl)}/sharing/rest/oauth2/signout`)
  const { token } = credential
  const { host, hostname } = new URL(url)
  const message = jsapi.identity.stillSignedIn.replace('${host}', host)
  if (hostname === location.hostname) {
    const request = { url, method: 'POST', handleAs: 'text', withCredentials: true, timeout: 10_000 } as const
    const asked = send(prepare({ ...request, content: { token }, keepalive: true }))
    await asked.catch(() => Promise.reject(new Error(message)))
    return
  }
  // Browsers only allow access to another site's session in a separate window.
  const state = secret()
  const popup = openWindow('', state)
  if (!popup) throw new Error(message)
  postTo(popup, url, { redirect_uri: `${callbackOf(info)}#state=${state}`, token })
  await answerTo(state, whenTimeIsUp).catch(() => undefined)
  popup.close()
}

/** Accepts a response from the portal. Returns false if this page isn't waiting for it. */
export function acceptAnswer(hash: string): boolean {
  const answer = new URLSearchParams(hash.replace(/^#/, ''))
  const take = pending.get(answer.get('state') ?? '')
  take?.(answer)
  return !!take
}

function signInPage(info: OAuthInfo, state: string, more: { prompt?: string } = {}): string {
  const parameters = encodeParameters({
    client_id: info.appId,
    response_type: 'token',
    state,
    expiration: info.expiration ?? 20160,
    redirect_uri: callbackOf(info),
    locale: locale.current,
    ...more,
  })
  return `${rootUrl(info.portalUrl)}/sharing/rest/oauth2/authorize?${parameters}`
}

function callbackOf({ popupCallbackUrl }: OAuthInfo): string {
  return popupCallbackUrl ?? appUrl('oauth-callback.html')
}

function openWindow(url: string, state: string): Window | null {
  return window.open(url, `sign-in-${state.slice(0, 8)}`, 'width=480,height=640,resizable,scrollbars')
}

function postTo({ name }: Window, url: string, fields: Record<string, string>): void {
  const form = make('form', '', { method: 'post', action: url, target: name, hidden: true })
  form.append(...Object.entries(fields).map(([name, value]) => make('input', '', { name, value })))
  document.body.append(form)
  form.submit()
  form.remove()
}

/** Waits for the response with this `state`. `watch` can give up earlier, and returns a function that ends it. */
function answerTo(state: string, watch: (giveUp: () => void) => () => void): Promise<URLSearchParams> {
  return new Promise((resolve, reject) => {
    const settle = (end: () => void) => {
      stop()
      pending.delete(state)
      end()
    }
    const stop = watch(() => settle(() => reject(new SignInCancelled())))
    pending.set(state, (answer) => settle(() => resolve(answer)))
  })
}

function whenClosed(popup: Window, tell: () => void): () => void {
  const timer = setInterval(() => popup.closed && tell(), 400)
  return () => clearInterval(timer)
}

function whenTimeIsUp(tell: () => void): () => void {
  const timer = setTimeout(tell, patience)
  return () => clearTimeout(timer)
}

function grantIn(answer: URLSearchParams): Grant {
  const token = answer.get('access_token')
  if (!token) {
    if (/^(access_denied|login_required)$/.test(answer.get('error') ?? '')) throw new SignInCancelled()
    throw new Error(answer.get('error_description') ?? 'The portal refused the sign-in.')
  }
  const seconds = Number(answer.get('expires_in'))
  return {
    token,
    userId: answer.get('username') ?? undefined,
    ssl: answer.get('ssl') === 'true',
    expires: seconds > 0 ? Date.now() + seconds * 1000 : undefined,
  }
}

function secret(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(24))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
