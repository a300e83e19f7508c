import IdentityManager from '../IdentityManager'
import { withParameters } from './parameters'

/**
 * For what the browser opens by itself: a picture or a link has nothing but its address to prove who asks. Only
 * the server that a token was made for gets it.
 */
export default function addressWithToken(url: string): string {
  if (/^(data|blob):|[?&]token=/i.test(url)) return url
  const credential = IdentityManager.findCredential(url)
  return credential ? withParameters(credential.secure(url), { token: credential.token }) : url
}
