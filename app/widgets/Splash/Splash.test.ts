import type { WidgetElement } from 'kesto/AppConfig'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import freshPage from 'kesto/testPage'
import tokenUtils from 'kesto/tokenUtils'
import WidgetManager from 'kesto/WidgetManager'
import cookie from 'toolkit/cookie'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import defaults from './config.json'
import type { Config } from './confirmation'
import nls from './nls/strings.json'
import settingNls from './setting/nls/strings.json'
import Setting from './setting/Setting'
import settingTemplate from './setting/Setting.html?raw'
import VersionManager from './VersionManager'
import Widget from './Widget'
import template from './Widget.html?raw'

const manager = WidgetManager.getInstance()
const key = 'isfirst_/town/'

beforeEach(() => {
  globalThis.path = '/town/'
  cookie.remove(key, { path: '/' })
})
afterEach(() => {
  vi.restoreAllMocks()
  manager.destroyAllWidgets()
  queryObject = {}
})

function openSplash(splash?: Config['splash'], texts = nls): Widget {
  freshPage({ width: 600, height: 400 })
  const element = { id: 'splash', folderUrl: 'widgets/Splash/' } as WidgetElement
  const resources = { config: { splash }, i18n: texts, template }
  const widget = manager.createWidget(element, Widget, resources as never) as Widget
  widget.setPosition({ left: 50, top: 50, width: 10, height: 10 })
  manager.openWidget(widget)
  return widget
}

it.each([
  ['the default welcome message in the user’s language', defaults.splash, 'Willkommen!'],
  ['the text that the author wrote', { splashContent: '<h1>Hello</h1>' }, 'Hello'],
])('shows %s', (_, splash, text) => {
  const { domNode } = openSplash(splash, { ...nls, welcomeMessage: 'Willkommen!' })
  expect(domNode.querySelector('h1')!.textContent).toBe(text)
})

const click = (widget: Widget, selector: string) =>
  widget.domNode.querySelector<HTMLElement>(selector)!.click()

const agreement = { splashContent: 'Rules', requireConfirm: true, confirmText: 'I <b>agree</b>' }
const repeatedAgreement = { ...agreement, confirmEverytime: true }

it.each([
  { name: 'confirmed', splash: agreement, isChecked: true, storedValue: 'false' },
  {
    name: 'confirmed each time',
    splash: repeatedAgreement,
    isChecked: true,
    before: 'false',
    storedValue: undefined,
  },
  {
    name: 'the user chooses not to see it again',
    splash: { showOption: true },
    isChecked: true,
    storedValue: 'false',
  },
  {
    name: 'the option not to see it again is off',
    splash: { showOption: true },
    isChecked: false,
    before: 'true',
    storedValue: 'true',
  },
  { name: 'there is no option', splash: undefined, isChecked: false, before: 'true', storedValue: undefined },
  { name: 'confirmed in the builder', splash: agreement, isChecked: true, inBuilder: true, before: 'false' },
])(
  'closes when $name, and remembers the user’s choice',
  async ({ splash, isChecked, before, storedValue, inBuilder }) => {
    vi.spyOn(tokenUtils, 'isInConfigOrPreviewWindow').mockReturnValue(!!inBuilder)
    if (before) cookie.set(key, before, { path: '/' })
    const widget = openSplash(splash)
    expect(widget.state).toBe('opened')
    if (isChecked) click(widget, '.checkbox')
    click(widget, '.kesto-btn')
    await expect.poll(() => widget.state).toBe('closed')
    expect(cookie.get(key)).toBe(storedValue)

    manager.destroyAllWidgets()
    expect(openSplash(splash).state).toBe(storedValue === 'false' ? 'closed' : 'opened')
  },
)

it('waits for the confirmation, and covers the whole layout until then', async () => {
  const widget = openSplash(agreement)
  const ok = widget.domNode.querySelector<HTMLElement>('.kesto-btn')!
  expect(widget.confirmCheck!.domNode.title).toBe('I agree')
  click(widget, '.checkbox')
  click(widget, '.checkbox')
  expect(ok.className).toContain('disable-btn')
  ok.click()
  widget.domNode
    .querySelector('.splash-container')!
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  expect(widget.domNode.inert).toBe(false)
  expect(cookie.get(key)).toBeUndefined()
  const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = widget.domNode
  expect([offsetLeft, offsetTop, offsetWidth, offsetHeight]).toEqual([0, 0, 600, 400])
  // The splash screen has to be above the header, even while the header is active.
  expect(Number(getComputedStyle(widget.domNode).zIndex)).toBeGreaterThan(101)
  expect(widget.domNode.contains(document.activeElement)).toBe(true)
})

it('identifies the application by its ID, its item, or its path', () => {
  cookie.set('isfirst_seen', 'false', { path: '/' })
  for (const [query, state] of [
    [{ id: 'seen', appid: 'other' }, 'closed'],
    [{ appid: 'seen' }, 'closed'],
    [{}, 'opened'],
  ] as const) {
    queryObject = query
    expect(openSplash(agreement).state).toBe(state)
    manager.destroyAllWidgets()
  }
  cookie.remove('isfirst_seen', { path: '/' })
})

it('upgrades older configurations', () => {
  const upgrade = (version: string | null, config: Config) =>
    new VersionManager().upgrade(config, version, '1.4')
  const latest = { backgroundColor: '#485566', confirmEverytime: false }
  expect(upgrade('1.2', { splash: {} })).toEqual({ splash: { showOption: true, ...latest } })
  expect(upgrade('1.3', { splash: { showOption: false } })).toEqual({
    splash: { showOption: false, ...latest },
  })
  expect(upgrade('7', { splash: {} })).toEqual({ splash: {} })
  expect(upgrade(null, {})).toEqual({})
})

it('lets the author edit the page, and shows it again after saving', () => {
  cookie.set(key, 'false', { path: '/' })
  const config: Config = { theirs: 1, splash: { splashContent: '<p>Hello</p>', showOption: true } }
  const page = new Setting({ config, nls: settingNls, templateString: settingTemplate })
  page.postCreate()
  page.placeAt(freshPage()).startup()
  const [okRadio, agreeRadio] = page.domNode.querySelectorAll<HTMLElement>('.kesto-radio')
  agreeRadio!.click()
  page.confirmText.value = 'I <i>do</i>'
  const splash = {
    splashContent: '<p>Hello</p>',
    requireConfirm: true,
    confirmText: 'I do',
    showOption: true,
    confirmEverytime: false,
    backgroundColor: '#485566',
  }
  expect(page.getConfig()).toBe(config)
  expect(config).toEqual({ theirs: 1, splash })
  expect(cookie.get(key)).toBe('true')
  okRadio!.click()
  expect(getSavedConfig(page).splash).toEqual({ ...splash, requireConfirm: false, confirmText: '' })
  page.destroy()
})
