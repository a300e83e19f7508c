import IdentityManager from '../IdentityManager'
import { withParameters } from './parameters'

/**
 * Adds the token to the URL of an image or link. The browser opens these by itself, so the URL is the only way to send
 * one. Only the server that the token was issued for receives it.
 */
export default function addToken(url: string): string {
  if (/^(data|blob):|[?&]token=/i.test(url)) return url
  const credential = IdentityManager.findCredential(url)
  return credential ? withParameters(credential.secure(url), { token: credential.token }) : url
}
