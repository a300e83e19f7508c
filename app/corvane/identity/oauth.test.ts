import { afterEach, expect, test, vi } from 'vitest'
import Credential from './Credential'
import { acceptResponse, endSession } from './oauth'

afterEach(() => vi.restoreAllMocks())

test('signing out of a portal on another site posts to a separate window, and then closes it', async () => {
  const popup = { name: '', close: vi.fn() }
  vi.spyOn(window, 'open').mockImplementation(
    (_, name) => Object.assign(popup, { name }) as unknown as Window,
  )
  const posted: HTMLFormElement[] = []
  vi.spyOn(HTMLFormElement.prototype, 'submit').mockImplementation(function (this: HTMLFormElement) {
    posted.push(this)
  })
  const credential = new Credential({ server: 'https://gis.example/portal/sharing', token: 'good' }, () => {})
  const popupCallbackUrl = 'https://www.example/kesto/oauth-callback.html'
  const ended = endSession(
    { appId: 'app', portalUrl: 'http://gis.example/portal', popupCallbackUrl },
    credential,
  )

  const [form] = posted
  expect([form!.method, form!.target]).toEqual(['post', popup.name])
  // The token was issued over HTTPS.
  expect(form!.action).toBe('https://gis.example/portal/sharing/rest/oauth2/signout')
  const { redirect_uri, token } = Object.fromEntries(new FormData(form)) as Record<string, string>
  expect(token).toBe('good')
  const [url, hash] = redirect_uri!.split('#')
  expect(url).toBe(popupCallbackUrl)
  expect(acceptResponse(hash!)).toBe(true)
  await ended
  expect(popup.close).toHaveBeenCalled()
  expect(form!.isConnected).toBe(false)
})
