import parseUrl from 'toolkit/parseUrl'

/** Returns a URL from a service or a configuration only if it uses http or https, so that it can't run a script. */
export default function toWebUrl(text: string | null | undefined): string | null {
  const url = text ? parseUrl(text) : null
  return url && /^https?:$/.test(url.protocol) ? url.href : null
}
