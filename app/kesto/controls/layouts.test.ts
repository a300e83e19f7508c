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

function view(label: string): HTMLElement & { label: string } {
  return Object.assign(document.createElement('div'), { label, textContent: label })
}

const shown = (views: View[]) =>
  views
    .filter((item) => (item instanceof Control ? item.domNode : item).offsetParent)
    .map((item) => item.label)

test('a view stack shows one view, and starts a control when it is first shown', () => {
  const control = Object.assign(new Control(), { label: 'c' })
  const inner = new Control().placeAt(control)
  const startup = vi.spyOn(control, 'startup')
  const views = [view('a'), view('b'), control]
  const stack = new ViewStack({ views }).placeAt(layout)
  const onViewSwitch = vi.spyOn(stack, 'onViewSwitch')
  stack.startup()
  expect([shown(views), startup.mock.calls.length]).toEqual([['a'], 0])
  stack.switchView('c')
  stack.switchView(1)
  stack.switchView(control)
  expect([shown(views), stack.getSelectedLabel(), startup.mock.calls.length]).toEqual([['c'], 'c', 1])

  const late = view('d')
  stack.addView(late)
  expect(shown([...views, late])).toEqual(['c', 'd'])
  stack.switchView('nothing')
  expect([shown([...views, late]), stack.getSelectedView()]).toEqual([[], null])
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
        content: view(''),
      }))
      const container = new Tabs({ tabs, selected: 'Three' }).placeAt(layout)
      container.startup()
      const views = tabs.map(({ content }) => content)
      const seen = vi.fn()
      container.on('tabChanged', seen)
      expect(shown(views)).toEqual(['Three'])
      const nodes = [...container.domNode.querySelectorAll<HTMLElement>('[role="tab"]')]
      expect(nodes[1]!.querySelector('[onerror]')).toBeNull()
      await userEvent.click(nodes[0]!)
      await userEvent.keyboard(isRTL ? '{ArrowLeft}{ArrowLeft}' : '{ArrowRight}{ArrowRight}')
      expect(shown(views)).toEqual(['Three'])
      expect(nodes.map((node) => node.ariaSelected)).toEqual(['false', 'false', 'true'])
      container.selectTab('Three')
      expect(seen.mock.calls.flat()).toEqual(['One', tabs[1]!.title, 'Three', 'Three'])
      container.destroy()
    }
  },
)

test('selecting a tab without content only fires an event', () => {
  for (const Tabs of [TabContainer, TabContainer3]) {
    const container = new Tabs({ tabs: [{ title: 'One' }, { title: 'Two', content: null }] }).placeAt(layout)
    container.startup()
    const seen = vi.fn()
    container.on('tabChanged', seen)
    container.domNode.querySelectorAll<HTMLElement>('[role="tab"]')[1]!.click()
    expect(seen.mock.calls).toEqual([['Two']])
    container.destroy()
  }
})

test('tabs have the same width, unless their container is nested', () => {
  const tabs = () => ['One', 'A much longer title', 'Three'].map((title) => ({ title, content: view('') }))
  const widths = (container: Control) => {
    container.placeAt(layout).startup()
    return [...container.domNode.querySelectorAll<HTMLElement>('[role="tab"]')].map(
      (node) => node.offsetWidth,
    )
  }
  for (const equal of [
    new TabContainer({ tabs: tabs() }),
    new TabContainer3({ tabs: tabs(), average: true }),
  ])
    expect(Math.max(...widths(equal)) - Math.min(...widths(equal))).toBeLessThanOrEqual(1)
  const [short, long] = widths(new TabContainer({ tabs: tabs(), isNested: true }))
  expect(long).toBeGreaterThan(short! + 50)
})

test('tabs can be added and removed, and the title of a removed one can be used again', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const container = new TabContainer3({ tabs: [{ title: 'a', content: view('') }] }).placeAt(layout)
  const added = { title: 'b', content: view('') }
  container.addTab(added)
  container.addTab({ title: 'b', content: view('') })
  expect(error.mock.calls).toEqual([['tab title conflict: b']])
  expect(shown(container.viewStack.views)).toEqual(['a'])
  const titles = () => [...container.domNode.querySelectorAll('td')].map((node) => node.textContent)
  expect(titles()).toEqual(['a', 'b', ''])

  container.selectTab('b')
  container.removeTab('b')
  expect([titles(), container.getSelectedIndex(), container.getSelectedTitle()]).toEqual([['a', ''], 1, ''])
  expect(shown(container.viewStack.views)).toEqual([])
  container.addTab({ title: 'b', content: view('') })
  expect(titles()).toEqual(['a', 'b', ''])
  error.mockRestore()
})

const fixed: TileLayoutOptions = { strategy: 'fixWidth', itemSize: { width: 100, height: 92 }, vmargin: 5 }
const breaks: TileLayoutOptions = {
  strategy: 'breakWidth',
  itemSize: [
    { screenWidth: 300, width: 300, height: 10 },
    { screenWidth: 600, width: 150, height: 20 },
  ],
}

test.each<[number, TileLayoutOptions, number, number[]]>([
  [400, fixed, 3, [0, 97, 100, 92]],
  [400, fixed, 4, [115, 97, 100, 92]],
  [80, fixed, 1, [0, 97, 100, 92]],
  [495, { strategy: 'fixCols', maxCols: 4, itemSize: { height: '50%' } }, 1, [127.5, 0, 112.5, 56.25]],
  [495, { strategy: 'fixCols', maxCols: 4, itemSize: { height: 30 } }, 4, [0, 45, 112.5, 30]],
  [400, breaks, 1, [165, 0, 150, 20]],
  [900, breaks, 4, [660, 0, 150, 20]],
])('in a container %i pixels wide, %o puts tile %i at %o', (width, options, index, box) => {
  layout.style.width = `${width}px`
  for (const direction of ['ltr', 'rtl'] as const) {
    setDirection(direction)
    const items = [...'abcde'].map(view)
    const container = new TileLayoutContainer({ ...options, items }).placeAt(layout, 'only')
    container.startup()
    const { style } = items[index]!
    const side = direction === 'rtl' ? style.right : style.left
    expect([side, style.top, style.width, style.height].map(Number.parseFloat)).toEqual(box)
    // When a tile is removed, the others move up.
    const before = items[index - 1]!.style.cssText
    container.removeItem('a')
    expect([items[index]!.style.cssText, items[0]!.isConnected]).toEqual([before, false])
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
    const place = document.createElement('div')
    place.style.cssText = 'position: absolute; inset-inline-start: 20px; top: 30px; width: 15px'
    layout.replaceChildren(place)
    const menu = new DropMenu({ items, box: layout }).placeAt(place)
    const seen: string[] = []
    for (const type of ['onOpenMenu', 'onCloseMenu', 'onMenuClick'] as const)
      menu.on(type, (event) => seen.push('key' in event ? `${type} ${event.key}` : type))
    const boxes = () => [menu.btnNode, menu.dropMenuNode!].map((node) => node.getBoundingClientRect())

    await userEvent.click(menu.btnNode)
    const [button, list] = boxes()
    expect(list!.top).toBe(button!.bottom)
    expect(direction === 'ltr' ? list!.left : list!.right).toBe(direction === 'ltr' ? 20 : 980)
    expect(menu.dropMenuNode!.querySelectorAll('[itemId]')).toHaveLength(3)
    await userEvent.click(menu.dropMenuNode!.lastElementChild!)
    expect(seen).toEqual(['onOpenMenu', 'onCloseMenu', 'onMenuClick b', 'onCloseMenu'])

    Object.assign(place.style, { top: '680px', insetInlineStart: '960px' })
    menu.btnNode.focus()
    await userEvent.keyboard('{ArrowDown}{ArrowDown}')
    const [low, above] = boxes()
    expect(document.activeElement!.textContent).toBe('B')
    expect(above!.bottom).toBe(low!.top)
    expect(direction === 'ltr' ? above!.right : above!.left).toBe(direction === 'ltr' ? 1000 : 0)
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
  const [near, far] = [layout.appendChild(view('near')), layout.appendChild(view('far'))]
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
