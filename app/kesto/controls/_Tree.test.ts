import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import freshPage, { setDirection } from '../testPage'
import Tree, { type CheckTreeItem, type TreeOptions } from './_Tree'
import TreeModel from './TreeModel'

afterEach(() => setDirection('ltr'))

function open(options: Partial<TreeOptions<CheckTreeItem>> = {}) {
  const model = new TreeModel<CheckTreeItem>({ id: 'root' })
  model.add({ id: 1, name: 'Roads' })
  for (const [index, name] of ['Bridges', 'Streets', 'Дороги'].entries())
    model.add({ id: 7 + index, name, parent: 1, isLeaf: true })
  model.add({ id: 2, name: 'Water' })
  model.add({ id: 3, name: '<b>Parks</b>', isLeaf: true })
  const onClick = vi.fn()
  const tree = new Tree({ model, label: 'Layers', onClick, ...options }).placeAt(freshPage())
  const row = (name: string) => tree.getAllTreeNodeWidgets().find(({ item }) => item.name === name)!
  const click = (name: string) => userEvent.click(row(name).labelNode)
  const selected = () => tree.getSelectedItems().map(({ name }) => name)
  return {
    tree,
    model,
    onClick,
    row,
    click,
    selected,
    current: () => document.activeElement!.ariaLabel,
  }
}

test('leaves can be selected by row or check box, and `onClick` runs after the selection has changed', async () => {
  const { tree, onClick, row, click, selected } = open()
  onClick.mockImplementation((item) =>
    expect(selected().includes(item.name)).toBe(row(item.name).checkNode.checked),
  )
  expect(tree.getTreeNodeByItemId('7')).toBe(null)
  await click('Roads')
  expect(onClick).not.toHaveBeenCalled()
  await click('Bridges')
  await userEvent.click(row('Streets').checkNode)
  await expect.poll(selected).toEqual(['Bridges', 'Streets'])
  expect([onClick.mock.calls.length, row('Streets').domNode.ariaChecked]).toEqual([2, 'true'])
  await click('Bridges')
  await userEvent.click(row('Streets').checkNode)
  await expect.poll(selected).toEqual([])
  expect(onClick).toHaveBeenCalledTimes(4)
  await click('Roads')
  tree.selectItem('7')
  tree.selectItem(1)
  row('Water').toggleSelect()
  expect(selected()).toEqual(['Bridges'])
  expect(tree.getAllItems().map(({ selected }) => selected)).toEqual([
    false,
    true,
    false,
    false,
    false,
    false,
  ])
})

test('without `multiple`, only one leaf is selected at a time', async () => {
  const { tree, row, click, selected } = open({ multiple: false })
  await click('Roads')
  for (const name of ['Bridges', '<b>Parks</b>', '<b>Parks</b>']) await click(name)
  expect([selected(), row('Bridges').domNode.ariaSelected]).toEqual([['<b>Parks</b>'], 'false'])
  expect(tree.domNode.querySelectorAll('.kesto-tree-selected-leaf-node')).toHaveLength(1)
  expect(row('Bridges').checkNode.checkVisibility()).toBe(false)
  tree.unselectItem(3)
  expect(selected()).toEqual([])
})

test.for(['ltr', 'rtl'] as const)('the tree can be used with only the keyboard, %s', async (direction) => {
  setDirection(direction)
  const [openKey, closeKey] =
    direction === 'rtl' ? ['{ArrowLeft}', '{ArrowRight}'] : ['{ArrowRight}', '{ArrowLeft}']
  const { selected, current, row, tree } = open()
  await userEvent.tab()
  await userEvent.keyboard(`${openKey}${openKey}{ArrowDown} `)
  expect([current(), selected()]).toEqual(['Streets', ['Streets']])
  await userEvent.keyboard('br{Enter}{End}{Enter}')
  expect(selected()).toEqual(['Bridges', 'Streets', '<b>Parks</b>'])
  await userEvent.keyboard(`{Home}{ArrowDown}${closeKey}${closeKey}{ArrowDown}`)
  expect([current(), row('Roads').isOpen]).toEqual(['Water', false])
  expect(tree.domNode.querySelectorAll('[tabindex="0"]')).toHaveLength(1)
})

test('a branch loads only once, unless that fails and the user opens it again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const pendingLoads: { resolve: () => void; reject: (error: Error) => void }[] = []
  const loadChildren = vi.fn(
    () => new Promise<void>((resolve, reject) => pendingLoads.push({ resolve, reject })),
  )
  const { click, row, model } = open({ loadChildren })
  const water = () => row('Water').domNode
  for (let times = 0; times < 3; times++) await click('Water')
  await expect.poll(() => water().textContent).toContain('Loading')
  expect(loadChildren).toHaveBeenCalledTimes(1)
  pendingLoads[0]!.reject(new Error('The pipe broke.'))
  await expect.poll(() => water().textContent).toContain('The pipe broke.')
  await userEvent.click(water().querySelector('button')!)
  pendingLoads[1]!.reject(new Error('Again.'))
  await expect.poll(() => water().textContent).toContain('Again.')
  await click('Water')
  await click('Water')
  model.add({ id: 20, name: 'Wells', parent: 2, isLeaf: true })
  pendingLoads[2]!.resolve()
  await expect.poll(() => water().querySelector('.state')!.textContent).toBe('')
  for (let times = 0; times < 2; times++) await click('Water')
  expect([loadChildren.mock.calls.length, row('Wells').isLeaf]).toEqual([3, true])
})

test('rows are added and removed with the model, and the focus stays in the tree', async () => {
  const { tree, model, click, current } = open()
  await click('Roads')
  await click('Streets')
  model.add({ id: 10, name: 'Paths', parent: 1, isLeaf: true })
  tree.removeItem('8')
  const names = tree.getAllTreeNodeWidgets().map(({ item }) => item.name)
  expect([names.slice(0, 4), current()]).toEqual([['Roads', 'Bridges', 'Дороги', 'Paths'], 'Roads'])
  model.empty()
  expect([tree.getAllTreeNodeWidgets(), model.get(10)]).toEqual([[], undefined])
  model.add({ id: 1, name: 'Roads' })
  expect(tree.getTreeNodeByItemId(1)!.domNode.tabIndex).toBe(0)
})
