import { isPortal } from '../identity/servers'
import kernel from '../kernel'

/** Who is signed in at a service or, if it knows nobody, at a portal; empty for nobody. */
export function userAt(address: string): string {
  return namesAt(address)[0] ?? ''
}

/** Whether that is still somebody, however they have typed their name; empty for nobody. */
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
