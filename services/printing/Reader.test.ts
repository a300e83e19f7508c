import { createServer } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import { inspect } from 'node:util'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Run } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import Reader from './Reader'

const asked: string[] = []
const elsewhere = createServer((request, response) => {
  const url = new URL(request.url!, 'http://localhost')
  asked.push(`${request.method} ${request.url}`)
  const isFirst = asked.filter((line) => line.endsWith('/moved')).length === 1
  const known: Record<string, string> = { '/old/query': '/new/query', '/old/delete': '/new/other' }
  const own = /circle|moved/.test(url.pathname) ? url.pathname : known[url.pathname]
  const to = own ?? url.searchParams.get('to')
  if (to && (isFirst || to !== '/moved')) return response.writeHead(302, { location: to }).end()
  if (url.pathname === '/cut') return response.writeHead(200, { 'content-length': '100' }).write('{"a":')
  response.writeHead(200, { 'content-type': 'application/json' }).end('{"name":"elsewhere"}')
})
let port = 0
beforeAll(async () => {
  await new Promise<void>((resolve) => elsewhere.listen(0, 'localhost', resolve))
  port = (elsewhere.address() as AddressInfo).port
})
afterAll(() => {
  elsewhere.closeAllConnections()
  elsewhere.close()
})

function reader(trustedOrigins: string[], signal = new AbortController().signal): Reader {
  return new Reader({
    origin: 'http://maps.example',
    signal,
    server: { server: createServer() },
    context: { settings: { trustedOrigins } },
  } as unknown as Run)
}

test('private networks are only reached if the settings trust them, even by name or through a redirect', async () => {
  const address = `http://localhost:${port}/layer`
  await expect(reader([]).json(address)).rejects.toThrow(/private network/)
  expect(asked).toEqual([])
  const trusting = reader([`http://localhost:${port}`])
  expect(await trusting.json(address, { where: 'x'.repeat(3000) })).toEqual({ name: 'elsewhere' })
  expect(asked.pop()).toBe('POST /layer')
  await trusting.json(`${address}?pad=${'x'.repeat(3000)}`)
  expect(asked.pop()).toMatch(/^GET /)
  await trusting.json(`${address}/delete?x=/query`, { where: 'x'.repeat(3000) })
  expect(asked.pop()).toMatch(/^GET /)
  expect(await trusting.json(`${address}?to=/other`)).toEqual({ name: 'elsewhere' })
  await expect(trusting.json(`${address}?to=http://127.0.0.1:${port}/`)).rejects.toThrow(/private network/)
  await expect(trusting.json(`${address}?to=file:///etc/passwd`)).rejects.toThrow(/isn’t a web address/)
  await expect(trusting.json(`${address}?to=/circle`)).rejects.toThrow(/redirected too many times/)
})

test("the machine's own addresses count as private, even if they are public", async () => {
  const borne = ['203.0.113.7', '2606:4700::1']
  const interfaces = vi.spyOn(os, 'networkInterfaces')
  interfaces.mockReturnValue({ eth0: borne.map((address) => ({ address }) as os.NetworkInterfaceInfo) })
  syncBuiltinESMExports()
  try {
    for (const host of ['203.0.113.7', '0xcb.0x7107', '[2606:4700:0::1]', '[::ffff:203.0.113.7]'])
      await expect(reader([]).json(`http://${host}:5/rows.csv`)).rejects.toThrow(/private network/)
  } finally {
    interfaces.mockRestore()
    syncBuiltinESMExports()
  }
})

test("the error about an invalid redirect doesn't reveal the token", async () => {
  const spoiled = encodeURIComponent('http://[')
  const failed = reader([`http://localhost:${port}`]).json(
    `http://localhost:${port}/layer?token=secret&to=${spoiled}`,
  )
  const error = await failed.catch((fault) => fault)
  expect(error).toBeInstanceOf(ServiceFault)
  expect(inspect(error)).not.toContain('secret')
})

test('a form is posted again after a redirect to the same operation, but never to another one', async () => {
  const trusting = reader([`http://localhost:${port}`])
  await trusting.json(`http://localhost:${port}/moved`, { where: 'x'.repeat(3000) })
  expect(asked.splice(-2)).toEqual(['POST /moved', 'POST /moved'])
  const form = { where: 'x'.repeat(3000) }
  await trusting.json(`http://localhost:${port}/old/query`, form)
  expect(asked.splice(-2)).toEqual(['POST /old/query', 'POST /new/query'])
  await trusting.json(`http://localhost:${port}/old/delete`, form)
  expect(asked.splice(-2)).toEqual(['POST /old/delete', 'GET /new/other'])
})

test('waiting for the rest of a response ends when the request is canceled', async () => {
  const stopper = new AbortController()
  const answer = reader([`http://localhost:${port}`], stopper.signal).json(`http://localhost:${port}/cut`)
  setTimeout(() => stopper.abort(), 50)
  await expect(answer).rejects.toThrow()
})
