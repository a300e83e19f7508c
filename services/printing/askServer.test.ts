import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import askServer from './askServer'

test('other servers only receive the origin of the page as the referrer', async () => {
  const server = createServer(({ headers }, response) => response.end(headers.referer ?? 'none'))
  server.listen(0, 'localhost')
  await once(server, 'listening')
  const url = new URL(`http://localhost:${(server.address() as AddressInfo).port}/`)
  const hears = async (referer?: string) => {
    const asker = { isTrusted: true, referer, signal: new AbortController().signal }
    const answer = await askServer(url, undefined, asker)
    return typeof answer === 'string' ? answer : answer.data.toString()
  }
  try {
    expect(await hears('https://maps.example/city/?token=secret&id=7')).toBe('https://maps.example/')
    expect(await hears('https://maps.example')).toBe('https://maps.example/')
    for (const none of [undefined, '', 'null', 'somewhere']) expect(await hears(none)).toBe('none')
  } finally {
    server.closeAllConnections()
    server.close()
  }
})
