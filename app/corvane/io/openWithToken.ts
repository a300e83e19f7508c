import withTimeout from 'toolkit/withTimeout'
import IdentityManager from '../IdentityManager'
import addressWithToken from './addressWithToken'

/** Milliseconds to wait for a new token. */
const patience = 5000

/**
 * Opens a URL with a token for something that can't request a new one if the server rejects it, such as an image. An
 * expired token is renewed first. If that requires the user, the URL is opened without a token.
 */
export default function openWithToken(url: string, open: (address: string) => void): void {
  if (!IdentityManager.findCredential(url)?.isExpired) open(addressWithToken(url))
  else
    withTimeout(patience, IdentityManager.checkSignInStatus(url)).then(
      () => open(addressWithToken(url)),
      () => open(url),
    )
}
