import { expect, inject, test, vi } from 'vitest'
import { openSetting } from '../../openWidget.fixture'
import type { PrintConfig } from '../PrintConfig'
import type Setting from './Setting'

const services = inject('services')
const tasks = '/server/rest/services/Utilities/PrintingTools/GPServer/Export%20Web%20Map%20Task'
const stored: PrintConfig = {
  other: 1,
  serviceURL: services + tasks,
  defaultTitle: 'Trees & more',
  defaultAuthor: 'Park office',
  defaultCopyright: '',
  defaultFormat: 'JPG',
  defaultLayout: 'A3 Portrait',
}
const waitForDescription = (page: Setting) => vi.waitUntil(() => page.defaultFormat.domNode.checkVisibility())

test('preserves saved settings, and accepts any format', async () => {
  const page = await openSetting<Setting>('Print', { config: structuredClone(stored) })
  await waitForDescription(page)
  expect(page.defaultFormat.entries.map(({ value }) => value)).toEqual([
    ...['PDF', 'PNG32', 'PNG8', 'JPG', 'GIF', 'SVG'],
  ])
  expect(page.getConfig()).toEqual(stored)
  page.defaultFormat.focus()
  page.defaultFormat.inputNode.value = 'TIFF'
  page.defaultFormat.inputNode.blur()
  page.defaultTitle.value = '<b>Trees</b>'
  expect(page.getConfig()).toMatchObject({ defaultFormat: 'TIFF', defaultTitle: 'Trees' })
  const emptied = { defaultTitle: '', defaultAuthor: '' }
  page.setConfig({ ...stored, ...emptied })
  expect(page.getConfig()).toMatchObject(emptied)
})

test.each(['never', 'error:500'])(
  'keeps the format and layout if the service’s description can’t be loaded: %s',
  async (failure) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const config = { ...stored, serviceURL: `${services}/switch/${failure}${tasks}` }
    const page = await openSetting<Setting>('Print', { config: structuredClone(config) })
    if (failure !== 'never') await vi.waitUntil(() => page.domNode.querySelector('[role=alert] button'))
    expect(page.getConfig()).toEqual(config)
    // The format and layout don't apply to another service.
    page.serviceURL.value = `${services}/portal/sharing/tools/newPrint`
    expect(page.getConfig()).toMatchObject({ defaultFormat: '', defaultLayout: '' })
  },
)

test('accepts a service that the author enters if the portal has none', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const portalUrl = `${services}/switch/status:503/portal`
  const page = await openSetting<Setting>('Print', { appConfig: { portalUrl } })
  await vi.waitUntil(() => page.domNode.querySelector('[role=alert] button'))
  page.serviceURL.value = stored.serviceURL!
  expect(page.domNode.querySelector('[role=alert] button')).toBeNull()
  await waitForDescription(page)
  expect(page.defaultLayout.getValue()).toBe('A4 Landscape')
  expect(page.getConfig()).toMatchObject({ serviceURL: stored.serviceURL })
})

test('shows the portal’s service without storing it, and requires a service', async () => {
  const { serviceURL, ...settings } = stored
  const page = await openSetting<Setting>('Print', { config: structuredClone(settings) })
  await waitForDescription(page)
  expect(page.serviceURL.value).toBe(serviceURL)
  expect(page.getConfig()).toEqual(settings)
  page.setConfig({})
  await vi.waitUntil(() => page.defaultLayout.getValue() === 'A4 Landscape')
  expect(page.getConfig()).toEqual({
    defaultTitle: 'Orlune WebMap',
    defaultAuthor: 'Panelforge for Orlune',
    defaultCopyright: '',
  })
  // Texts that the author has emptied stay empty.
  const emptied = { serviceURL, defaultTitle: '', defaultAuthor: '', defaultCopyright: '' }
  page.setConfig({ ...emptied })
  expect(page.getConfig()).toMatchObject(emptied)
  page.serviceURL.value = ''
  expect(page.getConfig()).toBe(false)
  expect(document.querySelector('.kesto-message')!.textContent).toContain('Incorrect input')
  for (const node of document.querySelectorAll('.kesto-overlay')) node.remove()
})

test('shows the application’s title, which sheets get by default, without storing it', async () => {
  const appConfig = { portalUrl: `${services}/portal`, title: 'City Operations' }
  const page = await openSetting<Setting>('Print', { appConfig })
  await waitForDescription(page)
  expect(page.defaultTitle.value).toBe('City Operations')
  expect(page.getConfig()).not.toHaveProperty('defaultTitle')
  page.defaultTitle.value = 'Trees'
  expect(page.getConfig()).toMatchObject({ defaultTitle: 'Trees' })
})
