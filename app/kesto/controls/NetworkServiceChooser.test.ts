import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import freshPage from '../testPage'
import NetworkServiceChooser from './NetworkServiceChooser'

const service = `${inject('services')}/server/rest/services/Transportation/Route/NAServer`
const layer = `${service}/Route_World`
let chooser: NetworkServiceChooser
const onOk = vi.fn()

beforeEach(async () => {
  await page.viewport(1280, 800)
  onOk.mockClear()
  chooser = new NetworkServiceChooser({ portalUrl: `${inject('services')}/portal` })
  chooser.placeAt(freshPage()).startup()
  chooser.on('ok', ([item]) => onOk(item!.url))
})
afterEach(() => chooser.destroy())

const click = (role: 'button' | 'radio' | 'tab', name: string | RegExp) =>
  userEvent.click(page.getByRole(role, { name, exact: true }))

it("a layer can be selected from a portal's service, and going back clears the selection", async () => {
  await click('tab', 'Public')
  await userEvent.click(page.getByRole('button', { name: /^Route/ }))
  await click('button', 'Next')
  await expect.poll(() => chooser.selectRouteURL).toBe(layer)
  await click('button', 'Back')
  expect(chooser.selectRouteURL).toBeUndefined()
  await click('button', 'Next')
  await expect.poll(() => chooser.selectRouteURL).toBe(layer)
  await click('button', 'OK')
  expect(onOk).toHaveBeenCalledWith(layer)
})

it.each([
  [service, layer],
  [`${layer}/`, layer],
  [`${service}/Nothing`, undefined],
])('for the pasted URL %s, the selected layer is %s', async (url, expected) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await click('radio', 'Service URL')
  await userEvent.fill(page.getByRole('textbox'), layer)
  await click('button', 'Validate')
  await expect.poll(() => chooser.selectRouteURL).toBe(layer)
  await userEvent.fill(page.getByRole('textbox'), url)
  ;(page.getByRole('button', { name: 'Validate' }).element() as HTMLElement).click()
  await expect.poll(() => chooser.selectRouteURL).toBe(expected)
  vi.restoreAllMocks()
})
