import Control from 'toolkit/Control'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import freshPage, { setDirection } from '../testPage'
import DropMenu from './DropMenu'
import TabContainer from './TabContainer'
import TabContainer3 from './TabContainer3'
import TileLayoutContainer, { type TileLayoutOptions } from './TileLayoutContainer'
import ViewStack, { type View } from './ViewStack'

let layout: HTMLElement

beforeEach(() => {
  layout = freshPage()
})

afterEach(() => setDirection('ltr'))

function makeView(label: string): HTMLElement & { label: string } {
  return Object.assign(document.createElement('div'), { label, textContent: label })
}

const visibleLabels = (views: View[]) =>
  views
    .filter((item) => (item instanceof Control ? item.domNode : item).offsetParent)
    .map((item) => item.label)

test('a view stack shows one view, and starts a control when it is first shown', () => {
  const control = Object.assign(new Control(), { label: 'c' })
  const inner = new Control().placeAt(control)
  const startup = vi.spyOn(control, 'startup')
  const views = [makeView('a'), makeView('b'), control]
  const stack = new ViewStack({ views }).placeAt(layout)
  const onViewSwitch = vi.spyOn(stack, 'onViewSwitch')
  stack.startup()
  expect([visibleLabels(views), startup.mock.calls.length]).toEqual([['a'], 0])
  stack.switchView('c')
  stack.switchView(1)
  stack.switchView(control)
  expect([visibleLabels(views), stack.getSelectedLabel(), startup.mock.calls.length]).toEqual([['c'], 'c', 1])

  const added = makeView('d')
  stack.addView(added)
  expect(visibleLabels([...views, added])).toEqual(['c', 'd'])
  stack.switchView('nothing')
  expect([visibleLabels([...views, added]), stack.getSelectedView()]).toEqual([[], null])
  expect(onViewSwitch).toHaveBeenLastCalledWith(null)
  stack.removeView(control)
  expect([control.destroyed, inner.destroyed, stack.views.length]).toEqual([true, true, 3])
})

test.each([false, true])(
  'tabs can be selected by click, keyboard, and title (from right to left: %s)',
  async (isRTL) => {
    setDirection(isRTL ? 'rtl' : 'ltr')
    for (const Tabs of [TabContainer, TabContainer3]) {
      const tabs = ['One', '<b>Two</b><img src=x onerror="1">', 'Three'].map((title) => ({
        title,
        content: makeView(''),
      }))
      const container = new Tabs({ tabs, selected: 'Three' }).placeAt(layout)
      container.startup()
      const views = tabs.map(({ content }) => content)
      const onTabChanged = vi.fn()
      container.on('tabChanged', onTabChanged)
      expect(visibleLabels(views)).toEqual(['Three'])
      const nodes = [...container.domNode.querySelectorAll<HTMLElement>('[role="tab"]')]
      expect(nodes[1]!.querySelector('[onerror]')).toBeNull()
      await userEvent.click(nodes[0]!)
      await userEvent.keyboard(isRTL ? '{ArrowLeft}{ArrowLeft}' : '{ArrowRight}{ArrowRight}')
      expect(visibleLabels(views)).toEqual(['Three'])
      expect(nodes.map((node) => node.ariaSelected)).toEqual(['false', 'false', 'true'])
      container.selectTab('Three')
      expect(onTabChanged.mock.calls.flat()).toEqual(['One', tabs[1]!.title, 'Three', 'Three'])
      container.destroy()
    }
  },
)

test('selecting a tab without content only fires an event', () => {
  for (const Tabs of [TabContainer, TabContainer3]) {
    const container = new Tabs({ tabs: [{ title: 'One' }, { title: 'Two', content: null }] }).placeAt(layout)
    container.startup()
    const onTabChanged = vi.fn()
    container.on('tabChanged', onTabChanged)
    container.domNode.querySelectorAll<HTMLElement>('[role="tab"]')[1]!.click()
    expect(onTabChanged.mock.calls).toEqual([['Two']])
    container.destroy()
  }
})

test('tabs have the same width, unless their container is nested', () => {
  const tabs = () =>
    ['One', 'A much longer title', 'Three'].map((title) => ({ title, content: makeView('') }))
  const widths = (container: Control) => {
    container.placeAt(layout).startup()
    return [...container.domNode.querySelectorAll<HTMLElement>('[role="tab"]')].map(
      (node) => node.offsetWidth,
    )
  }
  for (const container of [
    new TabContainer({ tabs: tabs() }),
    new TabContainer3({ tabs: tabs(), average: true }),
  ])
    expect(Math.max(...widths(container)) - Math.min(...widths(container))).toBeLessThanOrEqual(1)
  const [short, long] = widths(new TabContainer({ tabs: tabs(), isNested: true }))
  expect(long).toBeGreaterThan(short! + 50)
})

test('tabs can be added and removed, and the title of a removed one can be used again', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const container = new TabContainer3({ tabs: [{ title: 'a', content: makeView('') }] }).placeAt(layout)
  const added = { title: 'b', content: makeView('') }
  container.addTab(added)
  container.addTab({ title: 'b', content: makeView('') })
  expect(error.mock.calls).toEqual([['tab title conflict: b']])
  expect(visibleLabels(container.viewStack.views)).toEqual(['a'])
  const titles = () => [...container.domNode.querySelectorAll('td')].map((node) => node.textContent)
  expect(titles()).toEqual(['a', 'b', ''])

  container.selectTab('b')
  container.removeTab('b')
  expect([titles(), container.getSelectedIndex(), container.getSelectedTitle()]).toEqual([['a', ''], 1, ''])
  expect(visibleLabels(container.viewStack.views)).toEqual([])
  container.addTab({ title: 'b', content: makeView('') })
  expect(titles()).toEqual(['a', 'b', ''])
  error.mockRestore()
})

const fixedWidth: TileLayoutOptions = {
  strategy: 'fixWidth',
  itemSize: { width: 100, height: 92 },
  vmargin: 5,
}
const breakWidths: TileLayoutOptions = {
  strategy: 'breakWidth',
  itemSize: [
    { screenWidth: 300, width: 300, height: 10 },
    { screenWidth: 600, width: 150, height: 20 },
  ],
}

test.each<[number, TileLayoutOptions, number, number[]]>([
  [400, fixedWidth, 3, [0, 97, 100, 92]],
  [400, fixedWidth, 4, [115, 97, 100, 92]],
  [80, fixedWidth, 1, [0, 97, 100, 92]],
  [495, { strategy: 'fixCols', maxCols: 4, itemSize: { height: '50%' } }, 1, [127.5, 0, 112.5, 56.25]],
  [495, { strategy: 'fixCols', maxCols: 4, itemSize: { height: 30 } }, 4, [0, 45, 112.5, 30]],
  [400, breakWidths, 1, [165, 0, 150, 20]],
  [900, breakWidths, 4, [660, 0, 150, 20]],
])('in a container %i pixels wide, %o puts tile %i at %o', (width, options, index, box) => {
  layout.style.width = `${width}px`
  for (const direction of ['ltr', 'rtl'] as const) {
    setDirection(direction)
    const items = [...'abcde'].map(makeView)
    const container = new TileLayoutContainer({ ...options, items }).placeAt(layout, 'only')
    container.startup()
    const { style } = items[index]!
    const side = direction === 'rtl' ? style.right : style.left
    expect([side, style.top, style.width, style.height].map(Number.parseFloat)).toEqual(box)
    // When a tile is removed, the others move up.
    const previousStyle = items[index - 1]!.style.cssText
    container.removeItem('a')
    expect([items[index]!.style.cssText, items[0]!.isConnected]).toEqual([previousStyle, false])
  }
})

test('a drop-down menu opens below its button, or where there is room, and reports the selected item', async () => {
  const items = [
    { key: 'a', label: 'A' },
    { key: 'separator' },
    { label: 'left out' },
    { key: 'b', label: 'B' },
  ]
  for (const direction of ['ltr', 'rtl'] as const) {
    setDirection(direction)
    const container = document.createElement('div')
    container.style.cssText = 'position: absolute; inset-inline-start: 20px; top: 30px; width: 15px'
    layout.replaceChildren(container)
    const menu = new DropMenu({ items, box: layout }).placeAt(container)
    const events: string[] = []
    for (const type of ['onOpenMenu', 'onCloseMenu', 'onMenuClick'] as const)
      menu.on(type, (event) => events.push('key' in event ? `${type} ${event.key}` : type))
    const boxes = () => [menu.btnNode, menu.dropMenuNode!].map((node) => node.getBoundingClientRect())

    await userEvent.click(menu.btnNode)
    const [button, list] = boxes()
    expect(list!.top).toBe(button!.bottom)
    expect(direction === 'ltr' ? list!.left : list!.right).toBe(direction === 'ltr' ? 20 : 980)
    expect(menu.dropMenuNode!.querySelectorAll('[itemId]')).toHaveLength(3)
    await userEvent.click(menu.dropMenuNode!.lastElementChild!)
    expect(events).toEqual(['onOpenMenu', 'onCloseMenu', 'onMenuClick b', 'onCloseMenu'])

    Object.assign(container.style, { top: '680px', insetInlineStart: '960px' })
    menu.btnNode.focus()
    await userEvent.keyboard('{ArrowDown}{ArrowDown}')
    const [lowButton, listAbove] = boxes()
    expect(document.activeElement!.textContent).toBe('B')
    expect(listAbove!.bottom).toBe(lowButton!.top)
    expect(direction === 'ltr' ? listAbove!.right : listAbove!.left).toBe(direction === 'ltr' ? 1000 : 0)
    await userEvent.keyboard('{Escape}')
    expect([menu.state, document.activeElement]).toEqual(['closed', menu.btnNode])
  }
})

test.each(['ltr', 'rtl'] as const)(
  'a subclass can position its drop-down menu relative to the control (%s)',
  (direction) => {
    class Corner extends DropMenu {
      override _getDropMenuPosition() {
        return { top: 28, right: 4 }
      }
    }
    freshPage()
    setDirection(direction)
    const menu = new Corner({ items: [{ key: 'a', label: 'A' }] }).placeAt(kestoConfig.layoutId)
    Object.assign(menu.domNode.style, { position: 'absolute', top: '100px', left: '300px', width: '200px' })
    menu.openDropMenu()
    const { top, left, right } = menu.dropMenuNode!.getBoundingClientRect()
    expect([top, direction === 'ltr' ? right : left]).toEqual([128, direction === 'ltr' ? 496 : 304])
    menu.destroy()
  },
)

test('a drop-down menu closes on a click anywhere else, even on the button of another one', async () => {
  const [near, far] = [layout.appendChild(makeView('near')), layout.appendChild(makeView('far'))]
  Object.assign(far.style, { position: 'absolute', top: '300px' })
  const [first, second] = ['a', 'b'].map((key) =>
    new DropMenu({ items: [{ key, label: key }], box: near }).placeAt(near),
  ) as [DropMenu, DropMenu]
  second.domNode.style.marginBlockStart = '100px'
  await userEvent.click(first.btnNode)
  await userEvent.click(far)
  expect(first.state).toBe('closed')
  await userEvent.click(first.btnNode)
  await userEvent.click(second.btnNode)
  expect([first.state, second.state]).toEqual(['closed', 'opened'])
})
