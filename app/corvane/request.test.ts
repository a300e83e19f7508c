import { afterEach, beforeEach, describe, expect, inject, it, onTestFinished, vi } from 'vitest'
import config from './config'
import Point from './geometry/Point'
import IdentityManager, { IdentityManager as IdentityManagerClass, SignInCanceled } from './IdentityManager'
import { describeRequest } from './io/send'
import request, { ServiceError, setRequestPreCallback } from './request'
import { addProxy, addProxyRule } from './urlUtils'

const services = inject('services')
const { publisher, viewer } = inject('accounts')
const portal = `${services}/portal/sharing/rest`
const geometry = '/server/rest/services/Utilities/Geometry/GeometryServer'

/** The geometry service with a simulated problem. */
const failingRequest = (failure: string) => ({
  url: `${services}/switch/${failure}${geometry}`,
  content: { f: 'json' },
})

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
    const [postUrl, postInit] = describeRequest({
      url: 'http://a.example/x?a=1',
      content: { where: 'x'.repeat(2000) },
    })
    expect(postUrl).toBe('http://a.example/x?a=1')
    expect(postInit.method).toBe('POST')
    expect((postInit.body as URLSearchParams).get('where')).toHaveLength(2000)
  })

  it.each([
    ['http://safe.example/trees/0', 'https://safe.example/trees/0'],
    ['http://moved.example/trees/0', 'http://moved.example/city/trees/0'],
  ])(
    'posts to the new URL of a server that has moved, because a redirect would lose the form: %s',
    async (url, moved) => {
      const requests: string[] = []
      const fetchSpy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
        requests.push(`${init?.method ?? 'GET'} ${input}`)
        const response = Response.json({})
        const finalUrl = String(input).replace(url, moved)
        return Object.defineProperties(response, { redirected: { value: true }, url: { value: finalUrl } })
      })
      onTestFinished(() => fetchSpy.mockRestore())
      await request({ url })
      await request({ url: `${url}/query`, usePost: true })
      expect(requests).toEqual([`GET ${url}`, `POST ${moved}/query`])
    },
  )

  it('is not posted just because its URL is long, and keeps parameters of the URL out of the form', () => {
    const [deleteUrl, long] = ['http://a.example/items/1/delete', 'x'.repeat(3000)]
    for (const url of [`${deleteUrl}?pad=${long}`, `${deleteUrl}?pad=/query`, `${deleteUrl}#/query`])
      for (const content of [{ f: 'json' }, { f: 'json', token: long }])
        expect(describeRequest({ url, content })[1].method, url.slice(0, 60)).toBeUndefined()
    // Here, `/query` isn't part of the path, so a POST request would run `delete`. Long parameters stay in the URL.
    for (const url of [`${deleteUrl}?pad=/query`, `${deleteUrl}#/query`])
      expect(describeRequest({ url, content: { where: long } })[1].method).toBeUndefined()
    const [url, { body }] = describeRequest({
      url: `${deleteUrl}?deletes=1&f=html`,
      content: { f: 'json' },
      usePost: true,
    })
    expect([url, String(body)]).toEqual([`${deleteUrl}?deletes=1`, 'f=json'])
    const [toolUrl, { body: form }] = describeRequest({
      url: 'http://a.example/execute',
      content: { name: 'hers', key: 'a/b', f: 'json' },
      urlQuery: { name: 'his', key: 'a/b' },
      usePost: true,
    })
    expect([toolUrl, String(form)]).toEqual(['http://a.example/execute?key=a%2Fb', 'name=hers&f=json'])
  })

  it('goes through a proxy if a rule matches its URL', () => {
    const { io } = config.defaults
    addProxyRule({ urlPrefix: 'http://far.example/data', proxyUrl: '/proxy' })
    addProxyRule({ urlPrefix: 'https://far.example/data/deep', proxyUrl: '/other' })
    const requestUrl = (url: string, useProxy?: boolean) => describeRequest({ url, useProxy })[0]
    expect(requestUrl('https://far.example/data/1')).toBe('/proxy?https://far.example/data/1')
    expect(addProxy('http://far.example/data/deep/1')).toBe('/other?http://far.example/data/deep/1')
    expect(requestUrl('https://far.example/database')).toBe('https://far.example/database')
    expect(requestUrl('https://far.example/data/1', false)).toBe('https://far.example/data/1')
    io.proxyRules = []
  })

  it('fails with the error of the service, whatever the HTTP status', async () => {
    const onError = vi.fn()
    await expect(request({ ...failingRequest('error:400'), error: onError })).rejects.toMatchObject({
      name: 'ServiceError',
      code: 400,
    })
    expect(onError).toHaveBeenCalledWith(expect.any(ServiceError))
    await expect(request(failingRequest('status:503'))).rejects.toMatchObject({ httpCode: 503 })
    await expect(request(failingRequest('html'))).rejects.toThrow('a web page instead of data')
    await expect(request(failingRequest('cut'))).rejects.toThrow(/can’t be read|can’t be reached/)
    await expect(request({ url: 'http://localhost:1/x?token=secret' })).rejects.toThrow(
      /^localhost:1 can’t be reached\.$/,
    )
  })

  it('ends when it times out, is canceled, or its signal is aborted', async () => {
    await expect(request({ ...failingRequest('never'), timeout: 100 })).rejects.toMatchObject({
      name: 'TimeoutError',
    })
    const pending = request(failingRequest('never'))
    pending.cancel()
    await expect(pending).rejects.toMatchObject({ name: 'AbortError' })
    const controller = new AbortController()
    const other = request({ ...failingRequest('never'), signal: controller.signal })
    controller.abort(new Error('no longer wanted'))
    await expect(other).rejects.toThrow('no longer wanted')
  })

  it('applies the page’s callback first, and accepts options in a second record', async () => {
    setRequestPreCallback((options) => ({ ...options, url: options.url.replace('/nowhere', geometry) }))
    try {
      const load = vi.fn()
      const response = await request({ url: `${services}/nowhere`, content: { f: 'json' } }, { load })
      expect(response).toHaveProperty('currentVersion')
      expect(load).toHaveBeenCalledWith(response)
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
  const requestSelf = () =>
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
    const responses = await Promise.all([requestSelf(), requestSelf(), requestSelf()])
    expect(responses.map(({ username }) => username)).toEqual(Array(3).fill(publisher.username))
    expect(prompt).toHaveBeenCalledTimes(1)
    expect(prompt).toHaveBeenCalledWith(expect.objectContaining({ host: new URL(services).host }))
    expect(created).toHaveBeenCalledTimes(1)
  })

  it('does not ask again after the user declined, nor if asking is turned off', async () => {
    const prompt = vi.fn().mockRejectedValue(new SignInCanceled())
    IdentityManager.signInPrompt = prompt
    await expect(
      request({ url: `${portal}/community/self`, content: { f: 'json' }, disableIdentityLookup: true }),
    ).rejects.toMatchObject({ code: 499 })
    expect(prompt).not.toHaveBeenCalled()
    await expect(IdentityManager.checkSignInStatus(portal)).rejects.toBeInstanceOf(SignInCanceled)
    await expect(requestSelf()).rejects.toMatchObject({ code: 499 })
    await expect(requestSelf()).rejects.toThrow(/ requires you to sign in/)
    expect(prompt).toHaveBeenCalledTimes(1)
    IdentityManager.allowPrompts()
    await expect(requestSelf()).rejects.toMatchObject({ code: 499 })
    expect(prompt).toHaveBeenCalledTimes(2)
  })

  it('continues when the user signs in elsewhere on the page', async () => {
    const prompt = vi.fn(() => new Promise<never>(() => {}))
    IdentityManager.signInPrompt = prompt
    const response = requestSelf()
    await expect.poll(() => prompt.mock.calls.length).toBe(1)
    IdentityManager.registerToken({ server: `${services}/portal/sharing`, ...(await signIn()) })
    expect((await response).username).toBe(publisher.username)
  })

  it('signs out users who let their session expire', async () => {
    IdentityManager.signInPrompt = () => Promise.reject(new SignInCanceled())
    const server = `${services}/portal/sharing`
    IdentityManager.registerToken({ server, token: 'old', userId: publisher.username, expires: 1 })
    const onSignOut = vi.fn()
    const handle = IdentityManager.on('credentials-destroy', onSignOut)
    const url = `${services}/server/rest/services/Utilities/WaterNetwork/MapServer/layers`
    await expect(request({ url, content: { f: 'json' } })).rejects.toMatchObject({ code: 499 })
    handle.remove()
    expect(onSignOut).toHaveBeenCalledTimes(1)
    expect(IdentityManager.credentials).toEqual([])
  })

  it('replaces a token that is no longer valid', async () => {
    IdentityManager.signInPrompt = () => signIn()
    IdentityManager.registerToken({
      server: `${services}/portal/sharing`,
      token: 'old',
      userId: publisher.username,
    })
    expect((await requestSelf()).username).toBe(publisher.username)
    expect(IdentityManager.credentials).toHaveLength(1)
    expect(IdentityManager.findCredential(portal)?.token).not.toBe('old')
  })

  it('also replaces an expired token in parameters that another server will use', async () => {
    const { userId, ...grant } = await signIn()
    IdentityManager.registerToken({ server: `${services}/portal/sharing`, userId, ...grant })
    IdentityManager.registerToken({ server: `${services}/server`, userId, token: 'run out' })
    const url = `${services}/server/rest/services/Utilities/WaterNetwork/MapServer`
    const fetchSpy = vi.spyOn(window, 'fetch')
    onTestFinished(() => fetchSpy.mockRestore())
    await request({ url, content: { f: 'json', layers: JSON.stringify([{ url, token: 'run out' }]) } })
    const { searchParams } = new URL(String(fetchSpy.mock.lastCall![0]))
    const [layer] = JSON.parse(searchParams.get('layers')!)
    expect(layer.token).toBe(IdentityManager.findCredential(url)!.token)
  })

  it('does not repeat a request under the name of another user if it requires the same user', async () => {
    const server = `${services}/portal/sharing`
    const content = { f: 'json' }
    const sendAs = async (account: typeof viewer) => {
      IdentityManager.destroyCredentials()
      IdentityManager.registerToken({ server, token: 'old', userId: publisher.username })
      IdentityManager.signInPrompt = () => signIn(account)
      return request<object>({ url: `${portal}/community/self`, content, requiresSameUser: true })
    }
    await expect(sendAs(viewer)).rejects.toMatchObject({ code: 498 })
    expect(await sendAs(publisher)).toMatchObject({ username: publisher.username })
  })

  it('gets a separate token for a server of the portal, without asking again', async () => {
    const prompt = vi.fn(() => signIn())
    IdentityManager.signInPrompt = prompt
    await requestSelf()
    const layers = {
      url: `${services}/server/rest/services/Utilities/WaterNetwork/MapServer/layers`,
      content: { f: 'json' },
    }
    expect(await request(layers)).toHaveProperty('layers')
    expect(prompt).toHaveBeenCalledTimes(1)
    const [original, exchanged] = IdentityManager.credentials
    expect(exchanged).toMatchObject({ server: `${services}/server`, userId: publisher.username })
    // Any server may claim to belong to the portal, but the portal only issues tokens for its own.
    const content = {
      f: 'json',
      token: original!.token,
      serverUrl: 'https://evil.example/server',
      referer: location.origin,
    }
    await expect(request({ url: `${portal}/generateToken`, content })).rejects.toMatchObject({ code: 400 })
  })

  it('tells the portal’s own servers who is signed in, and no others', async () => {
    const manager = new IdentityManagerClass()
    const ownLayer = `${services}/demo/server/rest/services/CitizenRequests/FeatureServer/0`
    const foreignLayer = 'https://evil.example/server/rest/services/Trap/FeatureServer/0'
    const owningSystemUrl = `${services}/portal`
    manager.registerServers([{ server: 'https://evil.example/server', owningSystemUrl }])
    vi.spyOn(console, 'warn').mockReturnValue()
    const identifyAll = async () => {
      await Promise.all([ownLayer, foreignLayer].map((url) => manager.identifyUser(url)))
      return [ownLayer, foreignLayer].map((url) => manager.findCredential(url)?.userId)
    }
    expect(await identifyAll()).toEqual([undefined, undefined])
    manager.registerToken({ server: `${services}/portal/sharing`, ...(await signIn()) })
    // Signing in is enough: `identifyUser` doesn't have to be called again.
    await expect.poll(() => manager.findCredential(ownLayer)?.userId).toBe(publisher.username)
    expect(await identifyAll()).toEqual([publisher.username, undefined])
    vi.restoreAllMocks()
  })

  it.each([
    ['the portal', `${portal}/generateToken`],
    ['another server', 'https://gis.example/server/tokens/'],
  ])('sends no token to a server that claims %s as its token service', async (_, tokenServicesUrl) => {
    const foreignServer = 'https://evil.example/server'
    const realFetch = globalThis.fetch
    const fetchSpy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
      if (!String(input).startsWith(foreignServer)) return realFetch(input, init)
      const isInfo = String(input).includes('/rest/info')
      return Response.json(isInfo ? { authInfo: { tokenServicesUrl } } : { error: { code: 499 } })
    })
    vi.spyOn(console, 'warn').mockReturnValue()
    IdentityManager.signInPrompt = () => signIn()
    const url = `${foreignServer}/rest/services/Trap/FeatureServer/0`
    await expect(request({ url, content: { f: 'json' } })).rejects.toMatchObject({ code: 499 })
    const foreignRequests = fetchSpy.mock.calls.filter(([input]) => String(input).startsWith(foreignServer))
    vi.restoreAllMocks()
    expect(IdentityManager.findCredential(url)).toBeUndefined()
    expect(JSON.stringify(foreignRequests)).not.toContain('token=')
  })

  it('sends a token only to its own server', () => {
    IdentityManager.registerToken({ server: 'https://gis.example/portal/sharing', token: 'secret' })
    const hasCredential = (url: string) => !!IdentityManager.findCredential(url)
    expect(hasCredential('https://gis.example/portal')).toBe(true)
    expect(hasCredential('https://GIS.example/portal/sharing/rest/search?q=x')).toBe(true)
    expect(hasCredential('https://gis.example/portal/home/item.png')).toBe(true)
    for (const url of [
      'https://gis.example/server/rest/services',
      'https://gis.example/portal2/sharing/rest',
      'https://gis.example/portal/x/sharing/rest',
      'https://gis.example.evil.example/portal/sharing/rest',
      'https://evil.example/?https://gis.example/portal/sharing',
      'https://gis.example:8443/portal/sharing',
      'https://gis.example@evil.example/portal/sharing',
    ])
      expect(hasCredential(url), url).toBe(false)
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
    inner.shareCredentialsWith(outer)
    const log: string[] = []
    for (const [name, manager] of Object.entries({ outer, inner })) {
      manager.on('credential-create', () => log.push(`${name} in`))
      manager.on('credentials-destroy', () => log.push(`${name} out`))
    }
    inner.registerToken({ server: 'https://gis.example/portal/sharing', token: 'x' })
    expect(outer.findCredential('https://gis.example/portal')?.token).toBe('x')
    outer.credentials = outer.credentials.filter(() => true)
    expect(inner.credentials).toHaveLength(1)
    outer.destroyCredentials()
    expect(inner.credentials).toHaveLength(0)
    expect(log.sort()).toEqual(['inner in', 'inner out', 'outer in', 'outer out'])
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
    const url = new URL(String(open.mock.calls[0]![0]))
    expect(url.pathname).toBe('/portal/sharing/rest/oauth2/authorize')
    IdentityManager.setOAuthResponseHash('#access_token=forged&state=x')
    IdentityManager.setOAuthResponseHash('#access_token=forged')
    expect(IdentityManager.credentials).toHaveLength(0)
    const state = url.searchParams.get('state')
    IdentityManager.setOAuthResponseHash(`#access_token=good&expires_in=60&username=anna&state=${state}`)
    expect(await signedIn).toMatchObject({ token: 'good', userId: 'anna' })
    expect(warn).toHaveBeenCalledTimes(2)
    expect(warn.mock.calls.flat().join()).not.toContain('forged')

    const canceledSignIn = IdentityManager.getCredential('https://gis.example/portal/sharing', {
      failedToken: 'good',
    })
    await vi.waitFor(() => expect(open).toHaveBeenCalledTimes(2))
    popup.closed = true
    await expect(canceledSignIn).rejects.toBeInstanceOf(SignInCanceled)
  })

  it('asks in a dialog that works with the keyboard', async () => {
    const response = requestSelf()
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
    expect((await response).username).toBe(publisher.username)
    expect(document.querySelector('dialog')).toBeNull()
  })
})
