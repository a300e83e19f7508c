/*
 * Tests denyItems on small menus built by hand, and the configuration functions that supply some
 * of its input. For the separators, getVisibleItems turns the resulting classes into one short
 * string, so each case is just a list of denied items and the text it should give.
 */
import { expect, test } from 'vitest'
import { type DeniedItem, denyItems } from './deniedItems'
import { deniedByConfig, hasMenu } from './LayerListConfig'

/** Returns the visible items. Separators are "-", and disabled items are in parentheses. */
function getVisibleItems(items: string, denied: DeniedItem[]): string {
  const menu = document.createElement('div')
  for (const key of items.split(' ')) {
    const kind = key === '-' ? 'menu-item-line' : 'menu-item'
    const node = Object.assign(document.createElement('div'), {
      className: `menu-item-identification ${kind}`,
    })
    node.setAttribute('itemId', key)
    menu.append(node)
  }
  // Items that were hidden the last time don't stay hidden.
  denyItems(menu, [{ key: 'c', denyType: 'hidden' }])
  denyItems(menu, denied)
  const shown = [...menu.children].filter((node) => !node.classList.contains('menu-item-hidden'))
  const texts = shown.map((node) => {
    const key = node.getAttribute('itemId')!
    return node.classList.contains('menu-item-dissable') ? `(${key})` : key
  })
  // The class "no-border" marks a menu in which nothing is visible.
  return menu.classList.contains('no-border') ? 'none' : texts.join(' ')
}

test('separators appear only between visible items', () => {
  const hide = (...keys: string[]): DeniedItem[] => keys.map((key) => ({ key, denyType: 'hidden' }))
  // With "a" hidden, the first separator has nothing before it and goes too, which leaves "b - c".
  // In the fourth case "-" matches only separators and "x" matches nothing, so both are ignored.
  for (const [denied, expected] of [
    [[], 'a - b - c'],
    [hide('a'), 'b - c'],
    [hide('b'), 'a - c'],
    [hide('c', '-', 'x'), 'a - b'],
    [hide('a', 'b', 'c'), 'none'],
    [[{ key: 'b', denyType: 'disable' }, ...hide('a')], '(b) - c'],
  ] as [DeniedItem[], string][])
    expect(getVisibleItems('a - b - c', denied)).toBe(expected)
})

test('a disabled link leads nowhere', () => {
  const menu = document.createElement('div')
  menu.innerHTML = `<div class="menu-item-identification menu-item" itemId="url">
    <a class="menu-item-description" href="https://a.example/" target="_blank">A</a></div>`
  denyItems(menu, [{ key: 'url', denyType: 'disable' }])
  const link = menu.querySelector('a')!
  // The attribute is read because link.href would return "#" resolved to a full address.
  expect([link.getAttribute('href'), link.target]).toEqual(['#', ''])
})

test('the configuration removes items, or the whole menu', () => {
  const keys = (contextMenu?: object) => deniedByConfig({ contextMenu }).map(({ key }) => key)
  expect(keys()).toEqual([])
  // One option covers both move items. Options that are on or unknown deny nothing.
  expect(keys({ MoveupOrMovedown: false, ZoomTo: true, Other: false })).toEqual(['moveup', 'movedown'])
  // A missing contextMenu keeps the menu, but one in which no option is on removes it.
  const cases = [undefined, {}, { ZoomTo: false }, { ZoomTo: false, Transparency: true }]
  expect(cases.map((contextMenu) => hasMenu({ contextMenu }))).toEqual([true, false, false, true])
})
