import { expect, it, vi } from 'vitest'
import { page as browser, userEvent } from 'vitest/browser'
import SettingForm from './SettingForm'
import freshPage from './testPage'

const templateString = `<div>
  <div data-attach-point="size"></div>
  <div data-attach-point="isOn"></div>
  <div data-attach-point="smallNode"><span>Small</span></div>
  <div data-attach-point="largeNode"><span>Large</span></div>
</div>`
const nls = { size: 'Size', isOn: 'On', small: 'Small', large: 'Large' }

class Page extends SettingForm {
  pendingConfig?: Promise<Record<string, unknown>>
  size = this.bound('look.size', this.numberBox('size', 'size', { min: 1, invalidMessage: 'At least 1' }))
  isOn = this.bound('isOn', this.checkBox('isOn', 'isOn', { checked: true }))
  kind = this.bound('look.kind', this.createRadioGroup('kind', ['small', 'large']))

  protected override complete(config: Record<string, unknown>) {
    return this.pendingConfig ? () => this.pendingConfig! : config
  }
}

function open(config: Record<string, unknown>, pendingConfig?: Page['pendingConfig']): Page {
  const page = new Page({ id: 'trial', nls, templateString, config })
  page.pendingConfig = pendingConfig
  page.placeAt(freshPage()).startup()
  return page
}

it('stores the values of its fields where they are bound, and leaves everything else unchanged', async () => {
  const config = { theirs: 1, look: { size: 2.5, other: 'x' } }
  const page = open(config)
  expect([page.size.getValue(), page.isOn.getValue(), page.kind.value]).toEqual([2.5, true, ''])
  await userEvent.click(browser.getByText('Large'))
  expect(page.getConfig()).toBe(config)
  expect(config).toEqual({ theirs: 1, isOn: true, look: { size: 2.5, other: 'x', kind: 'large' } })

  // Nothing from the previous configuration remains.
  page.setConfig({ isOn: false })
  expect(page.getConfig()).toEqual({ isOn: false, look: { kind: '' } })
  page.destroy()
})

it("returns false if a field is invalid, and shows the field's message", async () => {
  const page = open({})
  await userEvent.fill(page.size.inputNode, '0')
  expect(page.getConfig()).toBe(false)
  await expect.element(browser.getByRole('alertdialog', { name: 'At least 1' })).toBeVisible()
  page.size.domNode.hidden = true
  expect(page.getConfig()).toMatchObject({ isOn: true })
  page.destroy()
})

it('returns the stored configuration until it has loaded, and if loading fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const stored = { look: { kind: 'small' } }
  let resolvePending = (_config: Record<string, unknown>) => {}
  const late = open(structuredClone(stored), new Promise((resolve) => (resolvePending = resolve)))
  expect(late.getConfig()).toEqual(stored)
  resolvePending({ look: { kind: 'large' } })
  await expect.poll(() => late.getConfig()).toEqual({ isOn: true, look: { kind: 'large' } })
  late.destroy()

  const failed = open(structuredClone(stored), Promise.reject(new Error('No answer today')))
  await expect.element(browser.getByText('No answer today')).toBeVisible()
  expect(failed.getConfig()).toEqual(stored)
  failed.destroy()
  vi.restoreAllMocks()
})
