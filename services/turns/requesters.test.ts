import fastify from 'fastify'
import { expect, test } from 'vitest'
import Tokens from '../portal/Tokens'
import Users from '../portal/Users'
import { readSettings } from '../settings'
import { MemoryCounts } from '../stores/Counts'
import registerRequesters, { currentRequester } from './requesters'

test('each sign-in is a separate visitor, whatever the IP address and the account', async () => {
  const settings = readSettings(null)
  const tokens = new Tokens('secret', new Users(settings, new MemoryCounts()))
  const server = fastify()
  registerRequesters(server, (request) => tokens.signInOf(request))
  server.get('/', async () => currentRequester()?.visitor)
  const { username } = settings.accounts.publisher
  const [anna, bert] = [1, 2].map((minutes) =>
    tokens.issue({ use: 'access', username, expires: Date.now() + minutes * 60_000 }),
  )
  const visitorWith = async (token: string, remoteAddress = '192.0.2.1') =>
    (await server.inject({ url: '/', query: { token }, remoteAddress })).body
  const visitors = [await visitorWith(anna), await visitorWith(bert), await visitorWith('wrong')]
  expect(new Set(visitors).size).toBe(3)
  expect(visitors[2]).toBe('192.0.2.1')
  expect(await visitorWith(anna, '192.0.2.2')).toBe(visitors[0])
  await server.close()
})
