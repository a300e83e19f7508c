import appUrl from 'toolkit/appUrl'
import { locale } from 'toolkit/locale'
import make from 'toolkit/make'
import { encodeParameters } from '../io/parameters'
import { prepare, send } from '../io/send'
import jsapi from '../nls/jsapi'
import type Credential from './Credential'
import { SignInCanceled } from './SignInCanceled'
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

/** Handles responses that portals haven't sent yet, by the secret that each response will contain. */
const pendingResponses = new Map<string, (response: URLSearchParams) => void>()

/** Milliseconds for a portal to respond without user input. */
const responseTimeout = 5000

let signInWindow: Window | null = null

/** Opens the portal's sign-in page. Null if the browser doesn't open a window without a click. */
export function openSignIn(info: OAuthInfo): Promise<Grant> | null {
  const state = createSecret()
  const popup = openWindow(getSignInUrl(info, state), state)
  signInWindow = popup
  return popup && awaitResponse(state, (cancel) => whenClosed(popup, cancel)).then(parseGrant)
}

/** Brings the sign-in window to the front, because a click on the page puts it in the background. */
export function showSignIn(): void {
  if (!signInWindow?.closed) signInWindow?.focus()
}

/** Asks the portal in a hidden frame who the user is. Null if it doesn't know. Rejects if there is no response. */
export async function signInSilently(info: OAuthInfo): Promise<Grant | null> {
  const state = createSecret()
  const frame = document.createElement('iframe')
  frame.hidden = true
  frame.src = getSignInUrl(info, state, { prompt: 'none' })
  document.body.append(frame)
  try {
    const response = await awaitResponse(state, (cancel) => {
      // A page that has loaded, but doesn't respond, is waiting for input. The user can't see it.
      frame.addEventListener('load', () => setTimeout(cancel, 500))
      return whenTimedOut(cancel)
    })
    return response.has('access_token') ? parseGrant(response) : null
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
    const response = send(prepare({ ...request, content: { token }, keepalive: true }))
    await response.catch(() => Promise.reject(new Error(message)))
    return
  }
  // Browsers only allow access to another site's session in a separate window.
  const state = createSecret()
  const popup = openWindow('', state)
  if (!popup) throw new Error(message)
  postForm(popup, url, { redirect_uri: `${callbackUrlOf(info)}#state=${state}`, token })
  await awaitResponse(state, whenTimedOut).catch(() => undefined)
  popup.close()
}

/** Accepts a response from the portal. Returns false if this page isn't waiting for it. */
export function acceptResponse(hash: string): boolean {
  const response = new URLSearchParams(hash.replace(/^#/, ''))
  const resolve = pendingResponses.get(response.get('state') ?? '')
  resolve?.(response)
  return !!resolve
}

function getSignInUrl(info: OAuthInfo, state: string, options: { prompt?: string } = {}): string {
  const parameters = encodeParameters({
    client_id: info.appId,
    response_type: 'token',
    state,
    expiration: info.expiration ?? 20160,
    redirect_uri: callbackUrlOf(info),
    locale: locale.current,
    ...options,
  })
  return `${rootUrl(info.portalUrl)}/sharing/rest/oauth2/authorize?${parameters}`
}

function callbackUrlOf({ popupCallbackUrl }: OAuthInfo): string {
  return popupCallbackUrl ?? appUrl('oauth-callback.html')
}

function openWindow(url: string, state: string): Window | null {
  return window.open(url, `sign-in-${state.slice(0, 8)}`, 'width=480,height=640,resizable,scrollbars')
}

function postForm({ name }: Window, url: string, fields: Record<string, string>): void {
  const form = make('form', '', { method: 'post', action: url, target: name, hidden: true })
  form.append(...Object.entries(fields).map(([name, value]) => make('input', '', { name, value })))
  document.body.append(form)
  form.submit()
  form.remove()
}

/** Waits for the response with this `state`. `watch` can give up earlier, and returns a function that ends it. */
function awaitResponse(state: string, watch: (cancel: () => void) => () => void): Promise<URLSearchParams> {
  return new Promise((resolve, reject) => {
    const settle = (finish: () => void) => {
      stop()
      pendingResponses.delete(state)
      finish()
    }
    const stop = watch(() => settle(() => reject(new SignInCanceled())))
    pendingResponses.set(state, (response) => settle(() => resolve(response)))
  })
}

function whenClosed(popup: Window, onClose: () => void): () => void {
  const timer = setInterval(() => popup.closed && onClose(), 400)
  return () => clearInterval(timer)
}

function whenTimedOut(onTimeout: () => void): () => void {
  const timer = setTimeout(onTimeout, responseTimeout)
  return () => clearTimeout(timer)
}

function parseGrant(response: URLSearchParams): Grant {
  const token = response.get('access_token')
  if (!token) {
    if (/^(access_denied|login_required)$/.test(response.get('error') ?? '')) throw new SignInCanceled()
    throw new Error(response.get('error_description') ?? 'The portal refused the sign-in.')
  }
  const seconds = Number(response.get('expires_in'))
  return {
    token,
    userId: response.get('username') ?? undefined,
    ssl: response.get('ssl') === 'true',
    expires: seconds > 0 ? Date.now() + seconds * 1000 : undefined,
  }
}

function createSecret(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(24))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
