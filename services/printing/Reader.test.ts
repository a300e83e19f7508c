import { createServer } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import { inspect } from 'node:util'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Run } from '../processing/Task'
import ServiceFault from '../ServiceFault'
import Reader from './Reader'

const requests: string[] = []
const otherServer = createServer((request, response) => {
  const url = new URL(request.url!, 'http://localhost')
  requests.push(`${request.method} ${request.url}`)
  const isFirst = requests.filter((line) => line.endsWith('/moved')).length === 1
  const redirects: Record<string, string> = { '/old/query': '/new/query', '/old/delete': '/new/other' }
  const pathRedirect = /circle|moved/.test(url.pathname) ? url.pathname : redirects[url.pathname]
  const location = pathRedirect ?? url.searchParams.get('to')
  if (location && (isFirst || location !== '/moved')) return response.writeHead(302, { location }).end()
  if (url.pathname === '/cut') return response.writeHead(200, { 'content-length': '100' }).write('{"a":')
  response.writeHead(200, { 'content-type': 'application/json' }).end('{"name":"elsewhere"}')
})
let port = 0
beforeAll(async () => {
  await new Promise<void>((resolve) => otherServer.listen(0, 'localhost', resolve))
  port = (otherServer.address() as AddressInfo).port
})
afterAll(() => {
  otherServer.closeAllConnections()
  otherServer.close()
})

function createReader(trustedOrigins: string[], signal = new AbortController().signal): Reader {
  return new Reader({
    origin: 'http://maps.example',
    signal,
    server: { server: createServer() },
    context: { settings: { trustedOrigins } },
  } as unknown as Run)
}

test('private networks are only reached if the settings trust them, even by name or through a redirect', async () => {
  const url = `http://localhost:${port}/layer`
  await expect(createReader([]).json(url)).rejects.toThrow(/private network/)
  expect(requests).toEqual([])
  const trustedReader = createReader([`http://localhost:${port}`])
  expect(await trustedReader.json(url, { where: 'x'.repeat(3000) })).toEqual({ name: 'elsewhere' })
  expect(requests.pop()).toBe('POST /layer')
  await trustedReader.json(`${url}?pad=${'x'.repeat(3000)}`)
  expect(requests.pop()).toMatch(/^GET /)
  await trustedReader.json(`${url}/delete?x=/query`, { where: 'x'.repeat(3000) })
  expect(requests.pop()).toMatch(/^GET /)
  expect(await trustedReader.json(`${url}?to=/other`)).toEqual({ name: 'elsewhere' })
  await expect(trustedReader.json(`${url}?to=http://127.0.0.1:${port}/`)).rejects.toThrow(/private network/)
  await expect(trustedReader.json(`${url}?to=file:///etc/passwd`)).rejects.toThrow(/isn’t a web URL/)
  await expect(trustedReader.json(`${url}?to=/circle`)).rejects.toThrow(/redirected too many times/)
})

test("the machine's own addresses count as private, even if they are public", async () => {
  const ownAddresses = ['203.0.113.7', '2606:4700::1']
  const interfaces = vi.spyOn(os, 'networkInterfaces')
  interfaces.mockReturnValue({
    eth0: ownAddresses.map((address) => ({ address }) as os.NetworkInterfaceInfo),
  })
  syncBuiltinESMExports()
  try {
    for (const host of ['203.0.113.7', '0xcb.0x7107', '[2606:4700:0::1]', '[::ffff:203.0.113.7]'])
      await expect(createReader([]).json(`http://${host}:5/rows.csv`)).rejects.toThrow(/private network/)
  } finally {
    interfaces.mockRestore()
    syncBuiltinESMExports()
  }
})

test("the error about an invalid redirect doesn't reveal the token", async () => {
  const invalidUrl = encodeURIComponent('http://[')
  const failed = createReader([`http://localhost:${port}`]).json(
    `http://localhost:${port}/layer?token=secret&to=${invalidUrl}`,
  )
  const error = await failed.catch((fault) => fault)
  expect(error).toBeInstanceOf(ServiceFault)
  expect(inspect(error)).not.toContain('secret')
})

test('a form is posted again after a redirect to the same operation, but never to another one', async () => {
  const trustedReader = createReader([`http://localhost:${port}`])
  await trustedReader.json(`http://localhost:${port}/moved`, { where: 'x'.repeat(3000) })
  expect(requests.splice(-2)).toEqual(['POST /moved', 'POST /moved'])
  const form = { where: 'x'.repeat(3000) }
  await trustedReader.json(`http://localhost:${port}/old/query`, form)
  expect(requests.splice(-2)).toEqual(['POST /old/query', 'POST /new/query'])
  await trustedReader.json(`http://localhost:${port}/old/delete`, form)
  expect(requests.splice(-2)).toEqual(['POST /old/delete', 'GET /new/other'])
})

test('waiting for the rest of a response ends when the request is canceled', async () => {
  const controller = new AbortController()
  const response = createReader([`http://localhost:${port}`], controller.signal).json(
    `http://localhost:${port}/cut`,
  )
  setTimeout(() => controller.abort(), 50)
  await expect(response).rejects.toThrow()
})
