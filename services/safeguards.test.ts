import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import createServer from './server'
import type Settings from './settings'
import { readSettings } from './settings'
import { MemoryCounts } from './stores/Counts'
import visitorOf from './visitorOf'

const startServer = async (settings: Partial<Settings>, application = import.meta.dirname) => {
  const allSettings = { ...readSettings(null), ...settings }
  const server = await createServer(allSettings, application, new MemoryCounts())
  server.get('/visitor', (request) => ({ visitor: visitorOf(request) }))
  server.get('/page', (_, reply) => reply.type('text/html').send('<title>A page</title>'))
  afterAll(() => server.close())
  return server
}

const behindBalancer = await startServer({ loadBalancers: ['127.0.0.1', '10.0.0.5'] })

test.each([
  ['that connects directly', '198.51.100.7', undefined, '198.51.100.7'],
  ['that a visitor makes up', '198.51.100.7', '203.0.113.1', '198.51.100.7'],
  [
    'that a visitor makes up behind a load balancer',
    '127.0.0.1',
    '203.0.113.1, 198.51.100.7',
    '198.51.100.7',
  ],
  ['behind two load balancers', '127.0.0.1', '203.0.113.1, 198.51.100.7, 10.0.0.5', '198.51.100.7'],
  ['behind a load balancer that connects with IPv6', '::1', '198.51.100.7', '198.51.100.7'],
  ['on the load balancer’s own machine', '127.0.0.1', '203.0.113.1, 127.0.0.1', '127.0.0.1'],
  ['with a port', '127.0.0.1', '198.51.100.7:5012', '198.51.100.7'],
  ['that isn’t valid', '127.0.0.1', 'nobody', ''],
  ['in IPv6, with its whole network', '2001:db8:1:2:3:4:5:6', undefined, '2001:db8:1:2'],
  ['in IPv6, abbreviated', '2001:db8::6', undefined, '2001:db8:0:0'],
])('the right visitor is found for an address %s', async (_, remoteAddress, forwarded, visitor) => {
  const headers = { host: 'maps.example', ...(forwarded && { 'x-forwarded-for': forwarded }) }
  expect((await behindBalancer.inject({ url: '/visitor', remoteAddress, headers })).json()).toEqual({
    visitor,
  })
})

test('response headers enforce https and content types, and limit who can frame a page', async () => {
  const getHeaders = async (server: typeof behindBalancer, url: string, protocol: string) => {
    const headers = { host: 'maps.example', 'x-forwarded-proto': protocol }
    return (await server.inject({ url, headers })).headers
  }
  const secure = await getHeaders(behindBalancer, '/page', 'https')
  expect(secure['strict-transport-security']).toMatch(/^max-age=\d{8}$/)
  expect(secure['x-content-type-options']).toBe('nosniff')
  expect(secure['content-security-policy']).toContain("script-src 'none'")
  // Any page may frame the map, such as a city's website.
  expect(secure['content-security-policy']).not.toContain('frame-ancestors')
  expect(await getHeaders(behindBalancer, '/page', 'http')).not.toHaveProperty('strict-transport-security')
  expect(await getHeaders(behindBalancer, '/visitor', 'http')).not.toHaveProperty('content-security-policy')

  const restricted = await startServer({ framingOrigins: ['https://www.example.org'] })
  expect((await getHeaders(restricted, '/page', 'http'))['content-security-policy']).toContain(
    "frame-ancestors 'self' https://www.example.org",
  )
})

test("other sites can't frame the builder, however its URL is written, because signed-in users publish there", async () => {
  const application = mkdtempSync(join(tmpdir(), 'application-'))
  afterAll(() => rmSync(application, { recursive: true }))
  mkdirSync(join(application, 'builder'))
  for (const name of ['index.html', 'builder/index.html']) writeFileSync(join(application, name), '<p>A page')
  const server = await startServer({}, application)
  const policyAt = async (url: string) => {
    const { body, headers } = await server.inject({ url, headers: { host: 'maps.example' } })
    expect(body).toBe('<p>A page')
    return headers['content-security-policy']
  }
  expect(await policyAt('/index.html')).toBe("base-uri 'self'; object-src 'none'")
  for (const url of ['/builder/', '/builder/index.html', '/builder//index.html', '/builder/%69ndex.html'])
    expect(await policyAt(url)).toMatch(/^script-src 'self'; .*frame-ancestors 'self'$/)
})

test('failures can only be simulated if switches are on', async () => {
  const { statusCode } = await behindBalancer.inject({
    url: '/switch/html/page',
    headers: { host: 'maps.example' },
  })
  expect(statusCode).toBe(404)
})

test('a full disk is logged in one line', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const server = await startServer({})
  // On a full disk, Node reports that the folder to create doesn't exist.
  const noFolder = { code: 'ENOENT', syscall: 'mkdir', path: '/data/attachments/7' }
  server.get('/full/rest', () => Promise.reject(Object.assign(new Error('No such folder.'), noFolder)))
  const response = await server.inject({ url: '/full/rest', headers: { host: 'maps.example' } })
  const full = 'The data folder is full or can’t be written to.'
  expect(response.json()).toMatchObject({ error: { code: 500, message: full } })
  expect(log.mock.calls).toEqual([['GET /full/rest failed:', `${full} /data/attachments/7`]])
  log.mockRestore()
})
