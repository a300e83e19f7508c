import { readJSON } from 'toolkit/files'

/** Where a deployer names further origins, such as "https://maps.example.org". */
const list = 'configs/origins.json'

/**
 * Whose configuration runs decides where requests and their tokens go. A link may name any address, so only
 * those of the application's own origin are read, and of those that its deployer trusts.
 */
export default async function checkConfigOrigin(address: string): Promise<void> {
  const url = URL.parse(address, document.baseURI)
  if (url && /^https?:$/.test(url.protocol)) {
    if (url.origin === location.origin) return
    const trusted = await readJSON<unknown>(list).catch(() => [])
    if (Array.isArray(trusted) && trusted.includes(url.origin)) return
  }
  const origin = url?.host || url?.protocol || address
  throw new Error(kestoNls.configLoader?.['foreignOrigin']?.replace('${origin}', origin))
}
