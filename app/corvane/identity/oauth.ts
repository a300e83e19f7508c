import { encodeParameters } from '../io/parameters'
import { SignInCancelled } from './SignInCancelled'
import { rootUrl } from './servers'

/** An application that a portal knows, and how it lets its users sign in there. */
export interface OAuthInfo {
  appId: string
  portalUrl: string
  /** Minutes that the token shall live. */
  expiration?: number
  authNamespace?: string
  popup?: boolean
  /** The page that the portal leads back to; it hands its fragment to `setOAuthResponseHash`. */
  popupCallbackUrl?: string
}

/** What the portal answers in the fragment of the callback page. */
export interface Grant {
  token: string
  userId?: string
  ssl: boolean
  expires?: number
}

interface Pending {
  resolve(grant: Grant): void
  reject(error: Error): void
}

/** Sign-ins that this page began and that have no answer yet, by the secret that comes back with it. */
const pending = new Map<string, Pending>()

/** Opens the portal's sign-in page; null when the browser doesn't let a window open without a click. */
export function openSignIn(info: OAuthInfo): Promise<Grant> | null {
  const state = secret()
  const parameters = encodeParameters({
    client_id: info.appId,
    response_type: 'token',
    state,
    expiration: info.expiration ?? 20160,
    redirect_uri: info.popupCallbackUrl ?? new URL('oauth-callback.html', document.baseURI).href,
  })
  const size = 'width=480,height=640,resizable,scrollbars'
  const popup = window.open(
    `${rootUrl(info.portalUrl)}/sharing/rest/oauth2/authorize?${parameters}`,
    `sign-in-${state.slice(0, 8)}`,
    size,
  )
  if (!popup) return null
  return new Promise<Grant>((resolve, reject) => {
    const settle = (end: () => void) => {
      clearInterval(watch)
      pending.delete(state)
      end()
    }
    const watch = setInterval(() => {
      if (popup.closed) settle(() => reject(new SignInCancelled()))
    }, 400)
    pending.set(state, {
      resolve: (grant) => settle(() => resolve(grant)),
      reject: (error) => settle(() => reject(error)),
    })
  })
}

/** Takes the portal's answer; one that no sign-in of this page waits for is thrown away. */
export function acceptAnswer(hash: string): boolean {
  const answer = new URLSearchParams(hash.replace(/^#/, ''))
  const waiting = pending.get(answer.get('state') ?? '')
  if (!waiting) return false
  const token = answer.get('access_token')
  if (token) {
    const seconds = Number(answer.get('expires_in'))
    waiting.resolve({
      token,
      userId: answer.get('username') ?? undefined,
      ssl: answer.get('ssl') === 'true',
      expires: seconds > 0 ? Date.now() + seconds * 1000 : undefined,
    })
  } else if (answer.get('error') === 'access_denied') waiting.reject(new SignInCancelled())
  else waiting.reject(new Error(answer.get('error_description') ?? 'The portal did not let anybody sign in.'))
  return true
}

function secret(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(24))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
