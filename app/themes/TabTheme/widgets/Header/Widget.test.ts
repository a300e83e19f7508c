/*
 * Tests how the header adapts to its width, to a user who signs in and to the sidebar on a phone,
 * and how its About button behaves. `show` builds a fresh page and configuration, then creates,
 * places and opens the header that the tests share. `resizeHeader` changes the layout's width
 * afterwards.
 */
import type { Credential } from 'corvane/IdentityManager'
import type { LiveAppConfig } from 'kesto/AppConfig'
import PanelManager from 'kesto/PanelManager'
import freshPage, { makeMapElement } from 'kesto/testPage'
import { makeTestWidget } from 'kesto/testWidgets.fixture'
import WidgetManager from 'kesto/WidgetManager'
import topic from 'toolkit/topic'
import { afterEach, expect, it } from 'vitest'
import nls from './nls/strings.json'
import Widget from './Widget'

const manager = WidgetManager.getInstance()
let header: Widget

afterEach(() => {
  PanelManager.getInstance().destroyAllPanels()
  manager.destroyAllWidgets()
  appInfo.isRunInMobile = false
})

/**
 * The overrides are spread last, so they can replace the texts as well as add settings.
 */
function show(overrides: object = {}): void {
  freshPage({ width: 1000, height: 700 }).append(makeMapElement(44))
  const texts = {
    title: 'Trees',
    subtitle: 'of our town',
    links: [{ label: 'Town', url: 'https://a.test/' }],
  }
  manager.appConfig = {
    ...texts,
    map: {},
    widgetOnScreen: {},
    widgetPool: {},
    ...overrides,
  } as unknown as LiveAppConfig
  const element = makeTestWidget('header', { name: 'Header', folderUrl: '/', inPanel: false })
  header = manager.createWidget(element, Widget as never, { i18n: nls, config: {} } as never) as Widget
  header.setPosition({ left: 0, top: 0, right: 0, height: 44, relativeTo: 'browser' })
  manager.openWidget(header)
}

function resizeHeader(width: number): void {
  document.getElementById(kestoConfig.layoutId)!.style.width = `${width}px`
  header.resize()
}

it('a narrower header hides the subtitle, links, and title, in turn, and a wider one shows them again', () => {
  show()
  const { subtitleNode, linksNode, titleNode } = header
  const getTextVisibility = () =>
    [subtitleNode, linksNode, titleNode].map((node) => node.offsetWidth > 0).join()
  // A set keeps the order of first insertion and drops repeats, so the steps from 1000 down to 40
  // pixels shrink to the sequence of distinct states.
  const visibilities = new Set<string>()
  for (let width = 1000; width >= 40; width -= 20) {
    resizeHeader(width)
    visibilities.add(getTextVisibility())
  }
  expect([...visibilities]).toEqual([
    'true,true,true',
    'false,true,true',
    'false,false,true',
    'false,false,false',
  ])
  resizeHeader(1000)
  expect(getTextVisibility()).toBe('true,true,true')
})

it('the open list of links shows a user who signs in', async () => {
  show({ portalUrl: 'https://portal.test' })
  resizeHeader(100)
  header.logoNode.closest('button')!.click()
  header.onSignIn({ userId: 'ann' } as Credential)
  // Lets work that is queued as a microtask run before the list is read.
  await Promise.resolve()
  const list = header.popupLinkNode!
  // Links that are not displayed have no `offsetParent` and are left out.
  const entries = [...list.querySelectorAll('a')].filter((node) => node.offsetParent)
  expect([list.open, entries.map((node) => node.textContent)]).toEqual([true, ['Town', 'ann', 'Sign Out']])
  expect(entries[1]!.href).toBe('https://portal.test/home/user.html')
  resizeHeader(1000)
  await Promise.resolve()
  expect(list.open).toBe(false)
})

it('the About page opens only once, and can be closed and reopened', async () => {
  show({ about: 'widgets/About/Widget' })
  const button = [...header.domNode.querySelectorAll('button')].find((node) => node.textContent === 'About')!
  button.click()
  // The second click comes before the panel has had time to appear, and must not create another.
  button.click()
  const panels = () => [...document.querySelectorAll<HTMLElement>('.kesto-panel:has(.kesto-widget)')]
  await expect.poll(() => panels().length).toBe(1)
  panels()[0]!.querySelector<HTMLElement>('.close-btn')!.click()
  // A closed panel stays in the document but is not displayed, so reopening shows the same one and
  // the count remains 1.
  await expect.poll(() => panels()[0]!.offsetParent).toBeNull()
  button.click()
  await expect.poll(() => panels()[0]!.offsetParent).not.toBeNull()
  expect(panels()).toHaveLength(1)
})

it('on a phone, the header is as wide as the sidebar', () => {
  show()
  const sidebar = { name: 'SidebarController', windowState: 'minimized', minWidth: 48, getWidth: () => 390 }
  manager.loaded.push(sidebar as never)
  topic.publish('changeMapPosition', { left: 48 })
  expect(header.domNode.offsetWidth).toBe(1000)
  appInfo.isRunInMobile = true
  topic.publish('changeMapPosition', { left: 48 })
  expect(header.domNode.offsetWidth).toBe(48)
  sidebar.windowState = 'normal'
  topic.publish('changeMapPosition', { left: 0 })
  expect(header.domNode.offsetWidth).toBe(390)
  // The object has no method for being destroyed, so it leaves the list before `afterEach`
  // destroys the widgets.
  manager.loaded.pop()
})
