interface UrlParts {
  hostname: string
  port: string
  pathname: string
}

/** Whether a redirect leads to the same operation, which has only moved to another folder or port. */
export default function isSameOperation(from: UrlParts, to: UrlParts): boolean {
  if (from.hostname !== to.hostname) return false
  const nameIn = ({ pathname }: UrlParts) => pathname.slice(pathname.lastIndexOf('/'))
  return from.pathname === to.pathname || (from.port === to.port && nameIn(from) === nameIn(to))
}
