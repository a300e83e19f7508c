import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import requestServer from './requestServer'

test('other servers only receive the origin of the page as the referrer', async () => {
  const server = createServer(({ headers }, response) => response.end(headers.referer ?? 'none'))
  server.listen(0, 'localhost')
  await once(server, 'listening')
  const url = new URL(`http://localhost:${(server.address() as AddressInfo).port}/`)
  const readReferer = async (referer?: string) => {
    const options = { isTrusted: true, referer, signal: new AbortController().signal }
    const response = await requestServer(url, undefined, options)
    return typeof response === 'string' ? response : response.data.toString()
  }
  try {
    expect(await readReferer('https://maps.example/city/?token=secret&id=7')).toBe('https://maps.example/')
    expect(await readReferer('https://maps.example')).toBe('https://maps.example/')
    for (const invalid of [undefined, '', 'null', 'somewhere'])
      expect(await readReferer(invalid)).toBe('none')
  } finally {
    server.closeAllConnections()
    server.close()
  }
})
