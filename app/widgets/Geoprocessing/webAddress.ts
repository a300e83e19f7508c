import absolute from 'toolkit/absolute'

/** An address that a service or a configuration gives, if it leads to a page or a file of the web; never a script. */
export default function webAddress(address: string | null | undefined): string | null {
  const url = address ? absolute(address) : null
  return url && /^https?:$/.test(url.protocol) ? url.href : null
}
