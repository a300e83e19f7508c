import { isPortal } from '../identity/servers'
import kernel from '../kernel'

/** The user who is signed in at a service, or else at a portal. Empty if there is none. */
export function getSignedInUser(url: string): string {
  return getSignedInUsers(url)[0] ?? ''
}

/** Whether a user is still signed in, ignoring case. For an empty name, whether no one is signed in. */
export function isSignedIn(user: string, url: string): boolean {
  const names = getSignedInUsers(url)
  return user ? names.some((name) => name.toLowerCase() === user.toLowerCase()) : !names.length
}

function getSignedInUsers(url: string): string[] {
  const { id: identityManager } = kernel
  const portal = identityManager.credentials.findLast(({ server }) => isPortal(server))
  return [url ? identityManager.findCredential(url) : undefined, portal].flatMap(
    (credential) => credential?.userId ?? [],
  )
}
