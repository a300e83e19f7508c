import { locale } from 'toolkit/i18n'
import { afterEach, beforeEach, expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import onlinePortal from '../onlinePortal'
import { type PortalItem, PortalUser } from '../Portal'
import portalUtils from '../portalUtils'
import signIn from '../signIn.fixture'
import freshPage from '../testPage'
import tokenUtils from '../tokenUtils'
import ItemSelector, { type ItemSelectorOptions } from './ItemSelector'
import createItemQueries from './itemSelector/createItemQueries'

const portalUrl = `${inject('services')}/portal`
const itemTypes = ['Feature Service', 'Map Service']
const onlineUrl = onlinePortal.url

beforeEach(() => page.viewport(1280, 800))
afterEach(() => {
  tokenUtils.signOutAll()
  vi.restoreAllMocks()
  onlinePortal.url = onlineUrl
  locale.current = 'en'
})

function open(options: ItemSelectorOptions = {}, width = 770) {
  const selector = new ItemSelector({ portalUrl, itemTypes, showOnlineItems: false, ...options })
  selector.placeAt(freshPage({ width, height: 600 }))
  const events: string[] = []
  selector.on('item-selected', ({ title }) => events.push(title))
  selector.on('none-item-selected', () => events.push('none'))
  const visibleItems = () =>
    [...selector.domNode.querySelectorAll<HTMLElement>('.item')].filter((node) => node.offsetParent)
  const names = () => visibleItems().map((node) => node.title)
  const openTab = (name: string) => userEvent.click(page.getByRole('tab', { name }))
  const isMessageVisible = (text: string | RegExp) =>
    [...selector.domNode.querySelectorAll('p, [role="status"]')].some(
      (node) => node.checkVisibility() && node.textContent!.match(text),
    )
  return { selector, events, visibleItems, names, openTab, isMessageVisible }
}

const button = (name: string | RegExp) => page.getByRole('button', { name })

test("users who aren't signed in can select public items, sixteen on each page", async () => {
  const { names, openTab, selector, events, isMessageVisible } = open()
  expect(isMessageVisible('Sign in to the portal')).toBe(true)
  await openTab('Public')
  await expect.poll(names).toHaveLength(16)
  const first = names()
  await expect.poll(() => isMessageVisible(/^1 to 16 of \d+$/)).toBe(true)

  await userEvent.click(button(/^Atlas/))
  expect(events).toEqual(['Atlas'])
  expect(selector.getSelectedItem()).toMatchObject({
    title: 'Atlas',
    url: expect.stringMatching(/Atlas\/MapServer$/),
  })
  await userEvent.click(button('Next page'))
  await expect.poll(names).not.toEqual(first)
  expect(names().some((name) => first.includes(name) && name === 'Atlas')).toBe(false)
  // An item on another page is no longer selected.
  expect([events.at(-1), selector.getSelectedItem()]).toEqual(['none', null])
  await userEvent.click(button('Previous page'))
  // Items are sorted by views, so the order can change in the meantime.
  await expect.poll(names).toContain('Atlas')
})

test('a search finds only items of the accepted types, and an empty search shows all again', async () => {
  const { names, openTab, visibleItems, isMessageVisible } = open()
  await openTab('Public')
  await expect.poll(names).toHaveLength(16)
  const search = page.getByRole('textbox', { name: 'Search' })
  // Unless the text is searched as a unit, the second word would also find web maps.
  await userEvent.fill(search, 'planning OR city')
  await userEvent.keyboard('{Enter}')
  await expect.poll(names).toContain('City Projects')
  const types = visibleItems().map((node) => (node as HTMLElement & { item: PortalItem }).item.type)
  expect(new Set(types)).toEqual(new Set(itemTypes))
  await userEvent.fill(search, 'nothing is called like this')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => isMessageVisible('No results found.')).toBe(true)
  await userEvent.fill(search, '  ')
  await userEvent.keyboard('{Enter}')
  await expect.poll(names).toHaveLength(16)
})

test('on a phone, an item can be selected and deselected by keyboard', async () => {
  await page.viewport(390, 844)
  const { openTab, visibleItems, events, selector } = open({}, 390)
  await openTab('Public')
  await expect.poll(visibleItems).toHaveLength(16)
  expect(selector.domNode.scrollWidth).toBeLessThanOrEqual(390)
  const third = visibleItems()[2]!
  // From the tab to the portal, the search field, its button, and the list.
  await userEvent.keyboard('{Tab}{Tab}{Tab}{Tab}{ArrowDown}{ArrowDown}{Enter}')
  expect(third.contains(document.activeElement)).toBe(true)
  expect(events).toEqual([third.title])
  await userEvent.keyboard('{Tab}')
  expect((document.activeElement as HTMLAnchorElement).href).toContain('/portal/home/item.html?id=')
  await userEvent.keyboard('{Shift>}{Tab}{/Shift} ')
  expect([events.at(-1), selector.getSelectedItem()]).toEqual(['none', null])
})

test('signed-in users get tabs for their own items, with one selection across all tabs', async () => {
  await signIn('publisher')
  // Leaves out maps that other tests share at the same time: they have no keywords.
  const { names, openTab, events, selector } = open({ itemTypes: ['Web Map'], typeKeywords: ['Online Map'] })
  await expect.poll(names).toContain('City Map')
  await userEvent.click(button(/^City Map/))
  await openTab('My organization')
  await expect.poll(names).toHaveLength(16)
  // The map can be on either page, because items with more views move to the front.
  const firstPage = names()
  await userEvent.click(button('Next page'))
  await expect.poll(() => [...firstPage, ...names()]).toContain('Water Network')
  await openTab('My groups')
  await expect.poll(names).not.toContain('City Map')
  await userEvent.selectOptions(page.getByRole('combobox'), 'City Planning')
  await expect.poll(names).toEqual(['Planning and Traffic'])
  await userEvent.click(button(/^Planning and Traffic/))
  expect(events).toEqual(['City Map', 'Planning and Traffic'])
  expect(selector.domNode.querySelectorAll('.kesto-state-active.item, [aria-pressed="true"]')).toHaveLength(2)
  await openTab('My content')
  expect(selector.getSelectedItem()!.title).toBe('Planning and Traffic')
})

test("signing in on a tab loads the user's items at once, and users without groups see a message", async () => {
  const { names, openTab, isMessageVisible } = open()
  vi.spyOn(PortalUser.prototype, 'getGroups').mockReturnValue([])
  await openTab('My organization')
  await userEvent.click(button('Sign in'))
  const { username, password } = inject('accounts').viewer
  await userEvent.fill(page.getByLabelText('User name'), username)
  await userEvent.fill(page.getByLabelText('Password'), password)
  await userEvent.keyboard('{Enter}')
  await expect.poll(names).toHaveLength(16)
  await openTab('My content')
  await expect.poll(() => isMessageVisible('No results found.')).toBe(true)
  await openTab('My groups')
  await expect.element(page.getByRole('combobox')).toHaveTextContent("You aren't in any groups.")
  expect(page.getByRole('textbox').elements()).toEqual([])
})

test('the online portal is queried only when the user selects it, and with the current search text', async () => {
  onlinePortal.url = portalUrl.replace(/^https?:/, '').replace('localhost', '127.0.0.1')
  const onlineRequests = () =>
    performance.getEntriesByType('resource').filter(({ name }) => name.includes(onlinePortal.url))
  const { names, openTab } = open({ showOnlineItems: true })
  await openTab('Public')
  await expect.poll(names).toHaveLength(16)
  expect(onlineRequests()).toEqual([])
  await userEvent.fill(page.getByRole('textbox', { name: 'Search' }), 'atlas')
  await userEvent.keyboard('{Enter}')
  await expect.poll(names).toEqual(['Atlas'])
  await userEvent.click(page.getByLabelText('Orlune Online'))
  await expect.poll(onlineRequests).not.toEqual([])
  await expect.poll(names).toEqual(['Atlas'])
})

test('if a portal fails, its tab shows the error and offers to try again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const failing = `${inject('services')}/switch/status:503/portal`
  const { openTab, names, isMessageVisible } = open({ portalUrl: failing })
  await openTab('Public')
  await expect.poll(() => isMessageVisible('503')).toBe(true)
  portalUtils.getPortal(failing)!.portalUrl = portalUrl
  await userEvent.click(button('Try again'))
  await expect.poll(names).toHaveLength(16)
})

test.each([
  ['fr-ca', 'fr'],
  ['', 'en'],
])('in the locale "%s" the items of other languages are left out', (language, expected) => {
  locale.current = language
  const { publicPortal, publicOnline, anyOnline } = createItemQueries({
    itemTypes: ['Web Map'],
    typeKeywords: [],
    orgId: 'city',
    onlyFeatured: true,
  })
  expect(publicPortal.match(/-owner:corvane_/g)).toHaveLength(26)
  expect(publicPortal).not.toContain(`corvane_${expected} `)
  expect(publicPortal).toMatch(/^ orgid:city .* AND access:public /)
  expect(publicOnline).toMatch(/^ \(group:"[\da-f]{32}" {2}OR group:"[\da-f]{32}"\) /)
  expect(anyOnline).not.toContain('group:')
})
