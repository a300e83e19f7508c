import { expect, inject, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import freshPage from '../testPage'
import tokenUtils from '../tokenUtils'
import FeaturelayerServiceChooserContent from './_FeaturelayerServiceChooserContent'
import GpServiceChooserContent from './_GpServiceChooserContent'

const hostedUrl = `${inject('services')}/demo/server/rest/services`

function open(options = {}) {
  const content = new FeaturelayerServiceChooserContent(options).placeAt(freshPage())
  const [ok, cancel, validate] = [vi.fn(), vi.fn(), vi.fn()]
  content.on('ok', (items) => ok(items.map(({ name }) => name)))
  content.on('cancel', cancel)
  content.on('validate-click', validate)
  const button = (label: string) =>
    [...content.domNode.querySelectorAll('button')].find(({ textContent }) => textContent === label)!
  const isDisabled = (label: string) => button(label).classList.contains('kesto-state-disabled')
  return { content, ok, cancel, validate, button, isDisabled }
}

test('a layer can be selected with only the keyboard', async () => {
  const { content, ok, cancel, validate, isDisabled } = open({ multiple: true })
  content.focusInput()
  await userEvent.keyboard('somewhere')
  expect([isDisabled('Validate'), isDisabled('OK')]).toEqual([true, true])
  await userEvent.keyboard('{Enter}')
  expect(validate).not.toHaveBeenCalled()
  await userEvent.keyboard(`{Control>}a{/Control}${hostedUrl}/PublicTransport/FeatureServer`)
  expect(isDisabled('Validate')).toBe(false)
  await userEvent.keyboard('{Enter}')
  expect(validate).toHaveBeenCalledTimes(1)
  const names = () => content.serviceBrowser.tree.getAllTreeNodeWidgets().map(({ item }) => item.name)
  await expect.poll(names).toEqual(['Транспорт'])
  await userEvent.tab()
  await userEvent.tab()
  await userEvent.keyboard('{ArrowRight}')
  await expect.poll(() => names().length).toBe(3)
  await userEvent.keyboard('{ArrowRight}{ArrowRight}')
  await expect.poll(() => names().length).toBe(4)
  await userEvent.keyboard('{ArrowDown} {End} ')
  expect(isDisabled('OK')).toBe(false)
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  expect(ok).toHaveBeenCalledExactlyOnceWith(['Остановки', names()[3]])
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  expect(cancel).toHaveBeenCalledTimes(1)
})

test('the only layer at a URL is selected once validated, and a URL that fails shows an error', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { content, ok, button, isDisabled } = open({ url: `${hostedUrl}/PublicTransport/FeatureServer/2` })
  await userEvent.click(button('OK'))
  expect(ok).not.toHaveBeenCalled()
  await userEvent.click(button('Validate'))
  await expect.poll(() => isDisabled('OK')).toBe(false)
  await userEvent.click(button('OK'))
  expect(ok).toHaveBeenCalledWith(['Остановки'])

  await expect(content.setUrl(`${hostedUrl}/Nothing/FeatureServer`)).rejects.toBeDefined()
  expect(content.domNode.querySelector('.error-section.visible')!.textContent).toContain('No services')
  expect(isDisabled('OK')).toBe(true)
  await expect(content.setUrl('')).rejects.toBeUndefined()
  await content.setUrl(`${hostedUrl}/PublicTransport/FeatureServer`)
  expect(content.domNode.querySelector('.error-section.visible')).toBeNull()
})

test('an invalid URL shows an error, and the layer at the previous URL is no longer selected', async () => {
  const { content, ok, button, isDisabled } = open({ url: `${hostedUrl}/PublicTransport/FeatureServer/2` })
  await userEvent.click(button('Validate'))
  await expect.poll(() => isDisabled('OK')).toBe(false)
  await userEvent.fill(content.urlInput.inputNode, 'http://x.org/somewhere')
  await userEvent.click(button('Validate'))
  await expect.element(page.getByText(kestoNls.urlInput.invalidUrl)).toBeVisible()
  await userEvent.click(button('OK'))
  expect(ok).not.toHaveBeenCalled()
})

test('a secured layer can be selected after signing in', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => tokenUtils.signOutAll())
  const { content, ok, button } = open()
  await content.setUrl(`${inject('services')}/server/rest/services/Utilities`)
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true }).first()
  await row('WaterNetwork').click()
  const { username, password } = inject('accounts').publisher
  await page.getByLabelText('User name').fill(username)
  await page.getByLabelText('Password').fill(password)
  await userEvent.keyboard('{Enter}')
  await row('Hydrants').click()
  await userEvent.click(button('OK'))
  expect(ok).toHaveBeenCalledWith(['Hydrants'])
})

test('each type of chooser accepts only the URLs of its type of service', () => {
  const content = new GpServiceChooserContent({ url: 'http://x.org/a/rest/services/Terrain/GpServer' })
  expect([content.urlInput.isValid(), content.domNode.querySelectorAll('.example-url').length]).toEqual([
    true,
    3,
  ])
  content.urlInput.value = 'http://x.org/a/rest/services/Terrain/MapServer'
  expect(content.urlInput.isValid()).toBe(false)
})
