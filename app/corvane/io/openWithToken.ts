import withTimeout from 'toolkit/withTimeout'
import IdentityManager from '../IdentityManager'
import addToken from './addToken'

/** Milliseconds to wait for a new token. */
const renewalTimeout = 5000

/**
 * Opens a URL with a token for something that can't request a new one if the server rejects it, such as an image. An
 * expired token is renewed first. If that requires the user, the URL is opened without a token.
 */
export default function openWithToken(url: string, open: (finalUrl: string) => void): void {
  if (!IdentityManager.findCredential(url)?.isExpired) open(addToken(url))
  else
    withTimeout(renewalTimeout, IdentityManager.checkSignInStatus(url)).then(
      () => open(addToken(url)),
      () => open(url),
    )
}
