import withTimeout from 'toolkit/withTimeout'
import IdentityManager from '../IdentityManager'
import addressWithToken from './addressWithToken'

/** Milliseconds that something to be shown waits for another token. */
const patience = 5000

/**
 * For what can't ask for another token when its own is turned down, hours after the user signed in. One that has run
 * out is renewed before; where that takes the user, the address goes without.
 */
export default function openWithToken(url: string, open: (address: string) => void): void {
  if (!IdentityManager.findCredential(url)?.isExpired) open(addressWithToken(url))
  else
    withTimeout(patience, IdentityManager.checkSignInStatus(url)).then(
      () => open(addressWithToken(url)),
      () => open(url),
    )
}
