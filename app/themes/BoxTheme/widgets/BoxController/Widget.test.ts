import type { ConfigElement, GroupElement } from 'kesto/AppConfig'
import { setDirection } from 'kesto/testPage'
import WidgetManager from 'kesto/WidgetManager'
import { groupOf, openHeader, poolOf } from 'themes/shared/header/testHeader.fixture'
import { afterEach, expect, it } from 'vitest'
import nls from './nls/strings.json'
import Widget from './Widget'

const manager = WidgetManager.getInstance()
let box: Widget

afterEach(() => {
  box.panelManager.destroyAllPanels()
  box.destroy()
  manager.destroyAllWidgets()
  setDirection('ltr')
})

function show(widgets: ConfigElement[], groups: GroupElement[] = []): void {
  box = openHeader(Widget, nls, widgets, { groups, extraConfig: { title: 'Our <b>town</b>' } })
  box.setPosition({ right: 0, bottom: 0, width: 340, height: 160, relativeTo: 'map' })
}

const find = (selector: string) => box.domNode.querySelector<HTMLElement>(selector)!
const icon = (i: number) => find(`[settingId="w${i}"]`)
const isOpen = (i: number) => (box.panelManager.getPanelById(`w${i}_panel`)?.state ?? 'closed') !== 'closed'
const titleVisibility = () =>
  [...box.domNode.querySelectorAll<HTMLElement>('.boxTitle')].map((node) => !node.hidden)

it.each(['ltr', 'rtl'] as const)('shows six icons at a time, %s', (direction) => {
  setDirection(direction)
  show(poolOf(7))
  const isVisible = (i: number) => {
    const [iconBox, windowBox] = [icon(i), find('.window')].map((node) => node.getBoundingClientRect())
    return iconBox!.left >= windowBox!.left && iconBox!.right <= windowBox!.right
  }
  find('.strip').style.transition = 'none'
  expect([0, 5, 6].map(isVisible)).toEqual([true, true, false])
  find('#page1').click()
  expect([0, 5, 6].map(isVisible)).toEqual([false, false, true])
  // The keyboard reaches every icon, no matter which page it's on.
  icon(2).focus()
  expect([isVisible(2), find('#page0').ariaCurrent]).toEqual([true, 'true'])
  box.onAction('highLight', { widgetId: 'w6', data: {} })
  expect([isVisible(6), icon(6).classList.contains('kesto-highlight')]).toEqual([true, true])
})

it('shows one panel at a time, and folds without closing it', async () => {
  show(poolOf(3, [{}, { openAtStart: true }]))
  await expect.poll(() => isOpen(1)).toBe(true)
  expect([find('#w1_panel').parentElement, titleVisibility()]).toEqual([find('.boxPanel'), [false, true]])
  icon(2).click()
  await expect.poll(() => isOpen(2)).toBe(true)
  expect([isOpen(1), box.getOpenedIds()]).toEqual([false, ['w2']])
  const { classList } = box.domNode
  find('.boxToggle').click()
  expect([classList.contains('box-controller-open'), isOpen(2)]).toEqual([false, true])
  find('.boxToggle').click()
  expect(classList.contains('box-controller-open')).toBe(true)
  box.setOpenedIds([])
  expect([isOpen(2), titleVisibility(), find('.icon-node-active')]).toEqual([false, [true, false], null])

  // A second click cancels opening.
  icon(0).click()
  icon(0).click()
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect([isOpen(0), classList.contains('box-controller-open')]).toEqual([false, false])
})

it('opens the group of a widget that other code requests', async () => {
  show(poolOf(1), [groupOf('Talk', 1, ['a', 'b'])])
  box.setOpenedIds(['b'])
  await expect.poll(() => manager.getWidgetById('b')?.state).toBe('opened')
  expect(box.getOpenedIds()).toEqual(['Talk'])
  find('.boxToggle').click()
  box.setOpenedIds(['a'])
  expect(box.domNode.classList.contains('box-controller-open')).toBe(true)
})

it('shrinks for a widget without a panel', async () => {
  show(poolOf(2, [{ inPanel: false }]))
  icon(0).focus()
  icon(0).click()
  const widget = () => manager.getWidgetById('w0')
  await expect.poll(() => widget()?.state).toBe('opened')
  expect(widget()!.position).toMatchObject({ right: 10, bottom: 60 })
  // In another layout, the box is at the top.
  box.setPosition({ right: 0, top: 0, relativeTo: 'map' })
  expect(widget()!.position).toMatchObject({ right: 10, bottom: 10 })
  expect(document.activeElement).toBe(widget()!.domNode)
  find('.boxMenu').focus()
  find('.boxMenu').click()
  expect([widget()!.state, box.getOpenedIds(), document.activeElement]).toEqual(['closed', [], icon(0)])
})
