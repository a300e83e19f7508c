import IdentityManager from '../IdentityManager'
import { withParameters } from './parameters'

/** For what the browser opens by itself: a picture or a link has nothing but its address to prove who asks. */
export default function addressWithToken(url: string): string {
  if (/^(data|blob):|[?&]token=/i.test(url)) return url
  const token = IdentityManager.findCredential(url)?.token
  return token ? withParameters(url, { token }) : url
}
