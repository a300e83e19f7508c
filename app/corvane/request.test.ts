import { afterEach, beforeEach, describe, expect, inject, it, onTestFinished, vi } from 'vitest'
import config from './config'
import Point from './geometry/Point'
import IdentityManager, { IdentityManager as IdentityManagerClass, SignInCancelled } from './IdentityManager'
import { describe as describeRequest } from './io/send'
import request, { ServiceError, setRequestPreCallback } from './request'
import { addProxy, addProxyRule } from './urlUtils'

const services = inject('services')
const { publisher, viewer } = inject('accounts')
const portal = `${services}/portal/sharing/rest`
const geometry = '/server/rest/services/Utilities/Geometry/GeometryServer'

/** The geometry service with a simulated problem. */
const disturbed = (how: string) => ({ url: `${services}/switch/${how}${geometry}`, content: { f: 'json' } })

describe('a request', () => {
  it('encodes its parameters, and posts long ones', () => {
    const content = {
      f: 'json',
      none: null,
      no: false,
      zero: 0,
      ids: [1, 2, 3],
      place: new Point(1, 2),
      'env:outSR': 4326,
    }
    const [url, init] = describeRequest({ url: 'http://a.example/x?f=html&keep=a%20b', content })
    expect(init.method).toBeUndefined()
    const query = new URL(url).searchParams
    expect(Object.fromEntries(query)).toEqual({
      keep: 'a b',
      f: 'json',
      no: 'false',
      zero: '0',
      ids: '1,2,3',
      place: '{"x":1,"y":2,"spatialReference":{"wkid":4326}}',
      'env:outSR': '4326',
    })
    const [short, long] = describeRequest({
      url: 'http://a.example/x?a=1',
      content: { where: 'x'.repeat(2000) },
    })
    expect(short).toBe('http://a.example/x?a=1')
    expect(long.method).toBe('POST')
    expect((long.body as URLSearchParams).get('where')).toHaveLength(2000)
  })

  it.each([
    ['http://safe.example/trees/0', 'https://safe.example/trees/0'],
    ['http://moved.example/trees/0', 'http://moved.example/city/trees/0'],
  ])(
    'posts to the new URL of a server that has moved, because a redirect would lose the form: %s',
    async (url, moved) => {
      const asked: string[] = []
      const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
        asked.push(`${init?.method ?? 'GET'} ${address}`)
        const response = Response.json({})
        const to = String(address).replace(url, moved)
        return Object.defineProperties(response, { redirected: { value: true }, url: { value: to } })
      })
      onTestFinished(() => fetched.mockRestore())
      await request({ url })
      await request({ url: `${url}/query`, usePost: true })
      expect(asked).toEqual([`GET ${url}`, `POST ${moved}/query`])
    },
  )

  it('is never posted because of a long URL, and posts no parameters that came with the URL', () => {
    const [layer, long] = ['http://a.example/items/1/delete', 'x'.repeat(3000)]
    for (const url of [`${layer}?pad=${long}`, `${layer}?pad=/query`, `${layer}#/query`])
      for (const content of [{ f: 'json' }, { f: 'json', token: long }])
        expect(describeRequest({ url, content })[1].method, url.slice(0, 60)).toBeUndefined()
    // The operation in the path isn't the intended one here, so even long parameters are never posted.
    for (const url of [`${layer}?pad=/query`, `${layer}#/query`])
      expect(describeRequest({ url, content: { where: long } })[1].method).toBeUndefined()
    const [url, { body }] = describeRequest({
      url: `${layer}?deletes=1&f=html`,
      content: { f: 'json' },
      usePost: true,
    })
    expect([url, String(body)]).toEqual([`${layer}?deletes=1`, 'f=json'])
    const [tool, { body: form }] = describeRequest({
      url: 'http://a.example/execute',
      content: { name: 'hers', key: 'a/b', f: 'json' },
      addressQuery: { name: 'his', key: 'a/b' },
      usePost: true,
    })
    expect([tool, String(form)]).toEqual(['http://a.example/execute?key=a%2Fb', 'name=hers&f=json'])
  })

  it('goes through a proxy if a rule matches its URL', () => {
    const { io } = config.defaults
    addProxyRule({ urlPrefix: 'http://far.example/data', proxyUrl: '/proxy' })
    addProxyRule({ urlPrefix: 'https://far.example/data/deep', proxyUrl: '/other' })
    const sent = (url: string, useProxy?: boolean) => describeRequest({ url, useProxy })[0]
    expect(sent('https://far.example/data/1')).toBe('/proxy?https://far.example/data/1')
    expect(addProxy('http://far.example/data/deep/1')).toBe('/other?http://far.example/data/deep/1')
    expect(sent('https://far.example/database')).toBe('https://far.example/database')
    expect(sent('https://far.example/data/1', false)).toBe('https://far.example/data/1')
    io.proxyRules = []
  })

  it('fails with the error of the service, whatever the HTTP status', async () => {
    const failed = vi.fn()
    await expect(request({ ...disturbed('error:400'), error: failed })).rejects.toMatchObject({
      name: 'ServiceError',
      code: 400,
    })
    expect(failed).toHaveBeenCalledWith(expect.any(ServiceError))
    await expect(request(disturbed('status:503'))).rejects.toMatchObject({ httpCode: 503 })
    await expect(request(disturbed('html'))).rejects.toThrow('a web page instead of data')
    await expect(request(disturbed('cut'))).rejects.toThrow(/can’t be read|can’t be reached/)
    await expect(request({ url: 'http://localhost:1/x?token=secret' })).rejects.toThrow(
      /^localhost:1 can’t be reached\.$/,
    )
  })

  it('ends when it times out, is canceled, or its signal is aborted', async () => {
    await expect(request({ ...disturbed('never'), timeout: 100 })).rejects.toMatchObject({
      name: 'TimeoutError',
    })
    const running = request(disturbed('never'))
    running.cancel()
    await expect(running).rejects.toMatchObject({ name: 'AbortError' })
    const stop = new AbortController()
    const other = request({ ...disturbed('never'), signal: stop.signal })
    stop.abort(new Error('no longer wanted'))
    await expect(other).rejects.toThrow('no longer wanted')
  })

  it('applies the page’s callback first, and accepts options in a second record', async () => {
    setRequestPreCallback((options) => ({ ...options, url: options.url.replace('/nowhere', geometry) }))
    try {
      const load = vi.fn()
      const answer = await request({ url: `${services}/nowhere`, content: { f: 'json' } }, { load })
      expect(answer).toHaveProperty('currentVersion')
      expect(load).toHaveBeenCalledWith(answer)
    } finally {
      setRequestPreCallback(null)
    }
  })
})

describe('signed in', () => {
  const signIn = async (account = publisher) => {
    const { token } = await request<{ token: string }>({
      url: `${portal}/generateToken`,
      method: 'POST',
      content: { f: 'json', ...account, referer: location.origin },
    })
    return { token, userId: account.username, ssl: false }
  }
  const self = () =>
    request<{ username: string }>({ url: `${portal}/community/self`, content: { f: 'json' } })

  beforeEach(() => IdentityManager.destroyCredentials())
  afterEach(() => {
    IdentityManager.signInPrompt = null
    IdentityManager.destroyCredentials()
  })

  it('asks the user only once if several requests fail together, and repeats them', async () => {
    const prompt = vi.fn(() => signIn())
    IdentityManager.signInPrompt = prompt
    const created = vi.fn()
    IdentityManager.on('credential-create', created)
    const answers = await Promise.all([self(), self(), self()])
    expect(answers.map(({ username }) => username)).toEqual(Array(3).fill(publisher.username))
    expect(prompt).toHaveBeenCalledTimes(1)
    expect(prompt).toHaveBeenCalledWith(expect.objectContaining({ host: new URL(services).host }))
    expect(created).toHaveBeenCalledTimes(1)
  })

  it('does not ask again after the user declined, nor if asking is turned off', async () => {
    const prompt = vi.fn().mockRejectedValue(new SignInCancelled())
    IdentityManager.signInPrompt = prompt
    await expect(
      request({ url: `${portal}/community/self`, content: { f: 'json' }, disableIdentityLookup: true }),
    ).rejects.toMatchObject({ code: 499 })
    expect(prompt).not.toHaveBeenCalled()
    await expect(IdentityManager.checkSignInStatus(portal)).rejects.toBeInstanceOf(SignInCancelled)
    await expect(self()).rejects.toMatchObject({ code: 499 })
    await expect(self()).rejects.toThrow(/ requires you to sign in/)
    expect(prompt).toHaveBeenCalledTimes(1)
    IdentityManager.askAgain()
    await expect(self()).rejects.toMatchObject({ code: 499 })
    expect(prompt).toHaveBeenCalledTimes(2)
  })

  it('continues when the user signs in elsewhere on the page', async () => {
    const prompt = vi.fn(() => new Promise<never>(() => {}))
    IdentityManager.signInPrompt = prompt
    const answer = self()
    await expect.poll(() => prompt.mock.calls.length).toBe(1)
    IdentityManager.registerToken({ server: `${services}/portal/sharing`, ...(await signIn()) })
    expect((await answer).username).toBe(publisher.username)
  })

  it('signs out users who let their session expire', async () => {
    IdentityManager.signInPrompt = () => Promise.reject(new SignInCancelled())
    const server = `${services}/portal/sharing`
    IdentityManager.registerToken({ server, token: 'old', userId: publisher.username, expires: 1 })
    const gone = vi.fn()
    const hearing = IdentityManager.on('credentials-destroy', gone)
    const url = `${services}/server/rest/services/Utilities/WaterNetwork/MapServer/layers`
    await expect(request({ url, content: { f: 'json' } })).rejects.toMatchObject({ code: 499 })
    hearing.remove()
    expect(gone).toHaveBeenCalledTimes(1)
    expect(IdentityManager.credentials).toEqual([])
  })

  it('replaces a token that is no longer valid', async () => {
    IdentityManager.signInPrompt = () => signIn()
    IdentityManager.registerToken({
      server: `${services}/portal/sharing`,
      token: 'old',
      userId: publisher.username,
    })
    expect((await self()).username).toBe(publisher.username)
    expect(IdentityManager.credentials).toHaveLength(1)
    expect(IdentityManager.findCredential(portal)?.token).not.toBe('old')
  })

  it('also replaces an expired token in parameters that another server will use', async () => {
    const { userId, ...grant } = await signIn()
    IdentityManager.registerToken({ server: `${services}/portal/sharing`, userId, ...grant })
    IdentityManager.registerToken({ server: `${services}/server`, userId, token: 'run out' })
    const url = `${services}/server/rest/services/Utilities/WaterNetwork/MapServer`
    const sent = vi.spyOn(window, 'fetch')
    onTestFinished(() => sent.mockRestore())
    await request({ url, content: { f: 'json', layers: JSON.stringify([{ url, token: 'run out' }]) } })
    const { searchParams } = new URL(String(sent.mock.lastCall![0]))
    const [layer] = JSON.parse(searchParams.get('layers')!)
    expect(layer.token).toBe(IdentityManager.findCredential(url)!.token)
  })

  it('does not repeat a signed request under the name of another user', async () => {
    const server = `${services}/portal/sharing`
    const content = { f: 'json' }
    const sends = async (account: typeof viewer) => {
      IdentityManager.destroyCredentials()
      IdentityManager.registerToken({ server, token: 'old', userId: publisher.username })
      IdentityManager.signInPrompt = () => signIn(account)
      return request<object>({ url: `${portal}/community/self`, content, isSigned: true })
    }
    await expect(sends(viewer)).rejects.toMatchObject({ code: 498 })
    expect(await sends(publisher)).toMatchObject({ username: publisher.username })
  })

  it('gets a separate token for a server of the portal, without asking again', async () => {
    const prompt = vi.fn(() => signIn())
    IdentityManager.signInPrompt = prompt
    await self()
    const layers = {
      url: `${services}/server/rest/services/Utilities/WaterNetwork/MapServer/layers`,
      content: { f: 'json' },
    }
    expect(await request(layers)).toHaveProperty('layers')
    expect(prompt).toHaveBeenCalledTimes(1)
    const [own, exchanged] = IdentityManager.credentials
    expect(exchanged).toMatchObject({ server: `${services}/server`, userId: publisher.username })
    // Any server may claim to belong to the portal, but the portal only issues tokens for its own.
    const content = {
      f: 'json',
      token: own!.token,
      serverUrl: 'https://evil.example/server',
      referer: location.origin,
    }
    await expect(request({ url: `${portal}/generateToken`, content })).rejects.toMatchObject({ code: 400 })
  })

  it('tells the portal’s own servers who is signed in, and no others', async () => {
    const manager = new IdentityManagerClass()
    const open = `${services}/demo/server/rest/services/CitizenRequests/FeatureServer/0`
    const stranger = 'https://evil.example/server/rest/services/Trap/FeatureServer/0'
    const owningSystemUrl = `${services}/portal`
    manager.registerServers([{ server: 'https://evil.example/server', owningSystemUrl }])
    vi.spyOn(console, 'warn').mockReturnValue()
    const introduced = async () => {
      await Promise.all([open, stranger].map((url) => manager.introduceUser(url)))
      return [open, stranger].map((url) => manager.findCredential(url)?.userId)
    }
    expect(await introduced()).toEqual([undefined, undefined])
    manager.registerToken({ server: `${services}/portal/sharing`, ...(await signIn()) })
    // Signing in is enough: `introduceUser` doesn't have to be called again.
    await expect.poll(() => manager.findCredential(open)?.userId).toBe(publisher.username)
    expect(await introduced()).toEqual([publisher.username, undefined])
    vi.restoreAllMocks()
  })

  it.each([
    ['the portal', `${portal}/generateToken`],
    ['another server', 'https://gis.example/server/tokens/'],
  ])('sends no token to a server that claims %s as its token service', async (_, tokenServicesUrl) => {
    const stranger = 'https://evil.example/server'
    const realFetch = globalThis.fetch
    const asked = vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
      if (!String(input).startsWith(stranger)) return realFetch(input, init)
      const isInfo = String(input).includes('/rest/info')
      return Response.json(isInfo ? { authInfo: { tokenServicesUrl } } : { error: { code: 499 } })
    })
    vi.spyOn(console, 'warn').mockReturnValue()
    IdentityManager.signInPrompt = () => signIn()
    const url = `${stranger}/rest/services/Trap/FeatureServer/0`
    await expect(request({ url, content: { f: 'json' } })).rejects.toMatchObject({ code: 499 })
    const sent = asked.mock.calls.filter(([input]) => String(input).startsWith(stranger))
    vi.restoreAllMocks()
    expect(IdentityManager.findCredential(url)).toBeUndefined()
    expect(JSON.stringify(sent)).not.toContain('token=')
  })

  it('sends a token only to its own server', () => {
    IdentityManager.registerToken({ server: 'https://gis.example/portal/sharing', token: 'secret' })
    const has = (url: string) => !!IdentityManager.findCredential(url)
    expect(has('https://gis.example/portal')).toBe(true)
    expect(has('https://GIS.example/portal/sharing/rest/search?q=x')).toBe(true)
    expect(has('https://gis.example/portal/home/item.png')).toBe(true)
    for (const url of [
      'https://gis.example/server/rest/services',
      'https://gis.example/portal2/sharing/rest',
      'https://gis.example/portal/x/sharing/rest',
      'https://gis.example.evil.example/portal/sharing/rest',
      'https://evil.example/?https://gis.example/portal/sharing',
      'https://gis.example:8443/portal/sharing',
      'https://gis.example@evil.example/portal/sharing',
    ])
      expect(has(url), url).toBe(false)
  })

  it.each([
    ['http://gis.example/portal/sharing?q={x}', 'https://gis.example/portal/sharing?q={x}'],
    ['//gis.example:8080/a', 'https://gis.example:8080/a'],
    ['http:\\\\gis.example\\a', 'https://gis.example/a'],
    ['\t/\\gis.example/a', 'https://gis.example/a'],
    ['ws://gis.example/a', 'wss://gis.example/a'],
    ['/portal/sharing', '/portal/sharing'],
  ])('sends a token that was issued over HTTPS only over secure connections: %j', (url, secured) => {
    const server = 'https://gis.example/portal/sharing'
    expect(IdentityManager.registerToken({ server, token: 'secret' }).secure(url)).toBe(secured)
  })

  it('signs users in and out of a framed page and the page around it together', () => {
    const [outer, inner] = [new IdentityManagerClass(), new IdentityManagerClass()]
    inner.adopt(outer)
    const heard: string[] = []
    for (const [name, manager] of Object.entries({ outer, inner })) {
      manager.on('credential-create', () => heard.push(`${name} in`))
      manager.on('credentials-destroy', () => heard.push(`${name} out`))
    }
    inner.registerToken({ server: 'https://gis.example/portal/sharing', token: 'x' })
    expect(outer.findCredential('https://gis.example/portal')?.token).toBe('x')
    outer.credentials = outer.credentials.filter(() => true)
    expect(inner.credentials).toHaveLength(1)
    outer.destroyCredentials()
    expect(inner.credentials).toHaveLength(0)
    expect(heard.sort()).toEqual(['inner in', 'inner out', 'outer in', 'outer out'])
  })

  it('accepts OAuth responses only for a sign-in that it started', async () => {
    const popup = { closed: false, focus: vi.fn() }
    const open = vi.spyOn(window, 'open').mockReturnValue(popup as unknown as Window)
    const warn = vi.spyOn(console, 'warn').mockReturnValue()
    IdentityManager.registerOAuthInfos([
      { appId: 'app', portalUrl: 'https://gis.example/portal', popup: true },
    ])
    const signedIn = IdentityManager.getCredential('https://gis.example/portal/sharing')
    await vi.waitFor(() => expect(open).toHaveBeenCalled())
    // A second attempt brings the window to the front, because it may be behind the page.
    void IdentityManager.getCredential('https://gis.example/portal/sharing')
    expect([popup.focus.mock.calls, open.mock.calls].map((calls) => calls.length)).toEqual([1, 1])
    const address = new URL(String(open.mock.calls[0]![0]))
    expect(address.pathname).toBe('/portal/sharing/rest/oauth2/authorize')
    IdentityManager.setOAuthResponseHash('#access_token=forged&state=x')
    IdentityManager.setOAuthResponseHash('#access_token=forged')
    expect(IdentityManager.credentials).toHaveLength(0)
    const state = address.searchParams.get('state')
    IdentityManager.setOAuthResponseHash(`#access_token=good&expires_in=60&username=anna&state=${state}`)
    expect(await signedIn).toMatchObject({ token: 'good', userId: 'anna' })
    expect(warn).toHaveBeenCalledTimes(2)
    expect(warn.mock.calls.flat().join()).not.toContain('forged')

    const closed = IdentityManager.getCredential('https://gis.example/portal/sharing', {
      failedToken: 'good',
    })
    await vi.waitFor(() => expect(open).toHaveBeenCalledTimes(2))
    popup.closed = true
    await expect(closed).rejects.toBeInstanceOf(SignInCancelled)
  })

  it('asks in a dialog that works with the keyboard', async () => {
    const answer = self()
    const dialog = await vi.waitFor(() => {
      const found = document.querySelector<HTMLDialogElement>('dialog[open]')
      expect(found).not.toBeNull()
      return found!
    })
    const [name, password] = dialog.querySelectorAll('input')
    expect(document.activeElement).toBe(name)
    name!.value = publisher.username
    password!.value = 'wrong'
    dialog.querySelector('form')!.requestSubmit()
    await vi.waitFor(() => expect(dialog.querySelector('[role=alert]')!.textContent).toMatch(/password/i))
    password!.value = publisher.password
    dialog.querySelector('form')!.requestSubmit()
    expect((await answer).username).toBe(publisher.username)
    expect(document.querySelector('dialog')).toBeNull()
  })
})
