import { isPortal } from '../identity/servers'
import kernel from '../kernel'

/** The user who is signed in at a service, or else at a portal. Empty if there is none. */
export function userAt(address: string): string {
  return namesAt(address)[0] ?? ''
}

/** Whether a user is still signed in, ignoring case. For an empty name, whether no one is signed in. */
export function isHere(user: string, address: string): boolean {
  const names = namesAt(address)
  return user ? names.some((name) => name.toLowerCase() === user.toLowerCase()) : !names.length
}

function namesAt(address: string): string[] {
  const { id } = kernel
  const portal = id.credentials.findLast(({ server }) => isPortal(server))
  return [address ? id.findCredential(address) : undefined, portal].flatMap(
    (credential) => credential?.userId ?? [],
  )
}
