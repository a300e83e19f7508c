import absolute from 'toolkit/absolute'

/** Returns a URL from a service or a configuration only if it uses http or https, so that it can't run a script. */
export default function webAddress(address: string | null | undefined): string | null {
  const url = address ? absolute(address) : null
  return url && /^https?:$/.test(url.protocol) ? url.href : null
}
