import type { Credential } from 'corvane/IdentityManager'
import type { ConfigElement, GroupElement } from 'kesto/AppConfig'
import { setDirection } from 'kesto/testPage'
import { makeTestWidget } from 'kesto/testWidgets.fixture'
import WidgetManager from 'kesto/WidgetManager'
import { groupOf, openHeader, poolOf } from 'themes/shared/header/testHeader.fixture'
import { afterEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import nls from './nls/strings.json'
import Widget from './Widget'

const manager = WidgetManager.getInstance()
let header: Widget

afterEach(() => {
  header.panelManager.destroyAllPanels()
  header.destroy()
  manager.destroyAllWidgets()
  setDirection('ltr')
})

function show(
  widgets: ConfigElement[],
  {
    groups,
    width,
    ...overrides
  }: { groups?: GroupElement[]; width?: number; title?: string; portalUrl?: string } = {},
): void {
  const texts = {
    title: 'Trees & <b>streets</b>',
    subtitle: 'of our town',
    links: [
      { label: 'Town', url: 'https://example.com/' },
      { label: 'Harm', url: 'javascript:alert(1)' },
    ],
  }
  header = openHeader(Widget, nls, widgets, { groups, width, extraConfig: { ...texts, ...overrides } })
}

const icons = () => [...document.querySelectorAll<HTMLElement>('.icon-strip > .icon-node')]
const titles = () => icons().map(({ title }) => title)
const icon = (title: string) => icons().find((node) => node.title === title)!
const selectedTitles = () =>
  icons()
    .filter((node) => node.classList.contains('kesto-state-selected'))
    .map(({ title }) => title)
const getOpenPanelIds = () =>
  header.panelManager.panels.filter(({ state }) => state !== 'closed').map(({ id }) => id)

it('hides subtitle, links, and title, in turn, and shows them again', async () => {
  show(poolOf(12))
  const { titleNode, subtitleNode, linksNode, headerNode, domNode } = header
  const getTextVisibility = () => [subtitleNode, linksNode, titleNode].map((node) => node.offsetWidth > 0)
  const visibilities = new Set<string>()
  for (let width = 1200; width >= 80; width -= 40) {
    document.getElementById(kestoConfig.layoutId)!.style.width = `${width}px`
    header.resize()
    visibilities.add(getTextVisibility().join())
    const count = icons().length
    expect(count).toBeGreaterThanOrEqual(2)
    expect(titles().at(-1)).toBe(count < 12 || width < 600 ? 'more' : 'Widget 11')
    if (width > 200) expect(headerNode.offsetWidth + count * 40).toBeLessThanOrEqual(domNode.clientWidth)
  }
  expect([...visibilities]).toEqual([
    'true,true,true',
    'false,true,true',
    'false,false,true',
    'false,false,false',
  ])
  document.getElementById(kestoConfig.layoutId)!.style.width = '1200px'
  // When the window gets wider, the texts come back by themselves.
  await expect.poll(() => getTextVisibility().join()).toBe('true,true,true')
  expect(titles()).toHaveLength(12)
})

it('opens one element at a time: the one that was requested last', async () => {
  show(poolOf(4, [], 60))
  icon('Widget 0').click()
  icon('Widget 1').click()
  await expect.poll(getOpenPanelIds).toEqual(['w1_panel'])
  // While Widget 1 fades out, the user opens others, and then Widget 1 again.
  icon('Widget 2').click()
  icon('Widget 3').click()
  icon('Widget 1').click()
  expect(selectedTitles()).toEqual(['Widget 1'])
  await expect.poll(() => header.panelManager.getPanelById('w1_panel')?.domNode.style.opacity).toBe('')
  await expect.poll(getOpenPanelIds).toEqual(['w1_panel'])
  expect(header.getOpenedIds()).toEqual(['w1'])

  // After the panel's own button has closed it, the next click opens it again.
  await header.panelManager.closePanel('w1_panel')
  expect([selectedTitles(), header.getOpenedIds()]).toEqual([[], []])
  icon('Widget 1').click()
  await expect.poll(getOpenPanelIds).toEqual(['w1_panel'])
  icon('Widget 1').click()
  await expect.poll(getOpenPanelIds).toEqual([])

  // A panel that fails to close doesn't prevent others from opening.
  icon('Widget 1').click()
  await expect.poll(getOpenPanelIds).toEqual(['w1_panel'])
  header.panelManager.getPanelById('w1_panel')!.onClose = () => {
    throw new Error('This panel fails to close.')
  }
  icon('Widget 2').click()
  await expect.poll(getOpenPanelIds).toEqual(['w2_panel'])
})

it('treats a double click as one click', async () => {
  show(poolOf(2))
  await userEvent.dblClick(icon('Widget 0'))
  await expect.poll(() => header.panelManager.getPanelById('w0_panel')?.state).toBe('active')
  await userEvent.dblClick(icon('Widget 0'))
  await expect.poll(getOpenPanelIds).toEqual([])
})

it('leaves out groups without visible widgets, and replaces a missing icon', async () => {
  const empty = groupOf('Empty', 5, ['e'])
  empty.widgets[0]!.visible = false
  show(poolOf(1, [{ icon: 'nowhere.png' }]), { groups: [empty] })
  expect(titles()).toEqual(['Widget 0'])
  const image = icon('Widget 0').querySelector('img')!
  await expect.poll(() => image.src).toContain('group_icon')
})

it('moves a widget along with its icon, and closes it when the icon disappears', async () => {
  show(poolOf(8, [{}, {}, { inPanel: false }]))
  icon('Widget 2').click()
  await expect.poll(() => manager.getWidgetById('w2')?.state).toBe('opened')
  const right = () => manager.getWidgetById('w2')!.domNode.getBoundingClientRect().right
  expect(right()).toBe(icon('Widget 2').getBoundingClientRect().right)
  const layout = document.getElementById(kestoConfig.layoutId)!
  layout.style.width = '1000px'
  header.resize()
  // The widget stays aligned with its icon, even if content that loads late changes its width.
  manager.getWidgetById('w2')!.domNode.style.width = '300px'
  expect(right()).toBe(icon('Widget 2').getBoundingClientRect().right)
  layout.style.width = '200px'
  header.resize()
  expect([manager.getWidgetById('w2')!.state, header.openedId]).toEqual(['closed', ''])
})

it('keeps the icon of a widget that opens beside it, no matter how narrow the page has become', async () => {
  const narrow = () => {
    document.getElementById(kestoConfig.layoutId)!.style.width = '200px'
    header.resize()
  }
  show(poolOf(8, [{}, {}, {}, {}, {}, {}, { inPanel: false }, { inPanel: false }]))
  for (const [id, title] of [
    ['w6', 'Widget 6'],
    ['w7', 'Widget 7'],
  ] as const) {
    header.setOpenedIds([id])
    // The first widget is still loading now, and the second one had lost its icon before.
    narrow()
    await expect.poll(() => manager.getWidgetById(id)?.state).toBe('opened')
    narrow()
    expect([manager.getWidgetById(id)!.state, selectedTitles()]).toEqual(['opened', [title]])
  }
})

it('closes a widget without a panel when the user selects its menu item again', async () => {
  const group = groupOf('Tools', 1, ['a', 'b'])
  group.widgets[0] = makeTestWidget('a', { label: 'a', gid: 'Tools', inPanel: false })
  show(poolOf(1), { groups: [group] })
  const selectFirstItem = () => {
    icon('Tools').click()
    document.querySelector<HTMLElement>('.menu-item')!.click()
  }
  selectFirstItem()
  await expect.poll(() => manager.getWidgetById('a')?.state).toBe('opened')
  selectFirstItem()
  await expect.poll(() => manager.getWidgetById('a')!.state).toBe('closed')
  expect([selectedTitles(), header.getOpenedIds()]).toEqual([[], []])
})

it('lists the widgets of a group in a menu, for mouse and keyboard', async () => {
  const one = groupOf('One', 3, ['e', 'f'])
  one.widgets[1]!.visible = false
  show(poolOf(1), { groups: [groupOf('Talk', 1, ['a', 'b']), groupOf('More talk', 2, ['c', 'd']), one] })
  const items = () => [...document.querySelectorAll('.menu-item')].map((item) => item.textContent)
  expect(icons().map((node) => !!node.querySelector('.drop-triangle'))).toEqual([false, true, true, false])
  icon('Talk').click()
  expect(items()).toEqual(['a', 'b'])
  icon('More talk').click()
  expect(items()).toEqual(['c', 'd'])
  icon('More talk').click()
  expect(items()).toEqual([])

  icon('Widget 0').focus()
  await userEvent.keyboard('{ArrowRight}{Enter}{ArrowDown}{Escape}')
  expect([items(), document.activeElement]).toEqual([[], icon('Talk')])
  await userEvent.keyboard('{Enter}{ArrowDown}{Enter}')
  await expect.poll(getOpenPanelIds).toEqual(['b_panel'])
  expect([selectedTitles(), header.getOpenedIds()]).toEqual([['Talk'], ['b']])
  expect(document.activeElement!.closest('.kesto-panel')?.id).toBe('b_panel')
  icon('One').click()
  await expect.poll(getOpenPanelIds).toEqual(['One_panel'])
  header.setOpenedIds(['a'])
  await expect.poll(getOpenPanelIds).toEqual(['a_panel'])
})

it('moves an element from the tiles to the strip, and opens it', async () => {
  const unnumbered = Array.from({ length: 8 }, () => ({ index: undefined }))
  show(poolOf(8, unnumbered), { width: 600 })
  const shown = titles()
  const missing = `Widget ${shown.length}`
  expect(shown.at(-1)).toBe('more')
  icon('more').click()
  const tile = () => document.querySelector<HTMLElement>(`.kesto-header-more-popup [title="${missing}"]`)
  await userEvent.keyboard('{Escape}')
  expect([tile()!.offsetWidth, document.activeElement]).toEqual([0, icon('more')])
  expect(document.querySelector('.kesto-header-more-cover')).toBeNull()
  icon('more').click()
  tile()!.click()
  await expect.poll(getOpenPanelIds).toEqual([`w${shown.length}_panel`])
  expect(titles()).toEqual([...shown.slice(0, -2), missing, 'more'])
  expect(selectedTitles()).toEqual([missing])
})

it('opens only one element at the start, and only once', async () => {
  show(poolOf(4, [{}, { openAtStart: true }, { openAtStart: true }]))
  await expect.poll(getOpenPanelIds).toEqual(['w1_panel'])
  icon('Widget 1').click()
  header.resize()
  await expect.poll(getOpenPanelIds).toEqual([])
})

it.each(['w1', 'w2'])('%s opens and stays open if it was requested before the bar was ready', async (id) => {
  class Early extends Widget {
    override startup(): void {
      this.setOpenedIds([id])
      super.startup()
    }
  }
  header = openHeader(Early, nls, poolOf(4, [{}, { openAtStart: true }]), {})
  await expect.poll(getOpenPanelIds).toEqual([`${id}_panel`])
  expect(header.getOpenedIds()).toEqual([id])
})

it('sanitizes configured texts and links, in the bar and in the panel of links', async () => {
  const title = 'Trees<img src=x onerror=alert(1)>'
  show(poolOf(4), { width: 300, title, portalUrl: 'https://portal.example.com/' })
  const links = (root: Element) => [...root.querySelectorAll('a')].map((link) => link.getAttribute('href'))
  expect(links(header.dynamicLinksNode)).toEqual(['https://example.com/', null])
  expect(header.titleNode.innerHTML).toBe('Trees<img src="x">')

  header.domNode.querySelector<HTMLElement>('.logo-button')!.click()
  const panel = document.querySelector('dialog')!
  const entries = () =>
    [...panel.querySelectorAll<HTMLElement>('.kesto-link')].filter((node) => node.offsetHeight)
  expect(entries().map((entry) => entry.textContent)).toEqual(['Town', 'Harm', 'Sign In'])
  expect(links(panel).slice(0, 2)).toEqual(['https://example.com/', null])

  header.onSignIn({ userId: 'ann' } as Credential)
  await Promise.resolve()
  expect(entries().map((entry) => entry.textContent)).toEqual(['Town', 'Harm', 'ann', 'Sign Out'])
  expect(links(panel)[2]).toBe('https://portal.example.com/home/user.html')
})

it('is mirrored on right-to-left pages', () => {
  setDirection('rtl')
  show(poolOf(3))
  const lefts = [header.titleNode, ...header.dynamicLinksNode.children, ...icons()].map(
    (node) => node.getBoundingClientRect().left,
  )
  expect(lefts).toEqual(lefts.toSorted((a, b) => b - a))
})
