import Tree, { type CheckTreeItem } from 'kesto/controls/_Tree'
import TreeModel from 'kesto/controls/TreeModel'
import type { Section } from '../controls'

function makeModel(): TreeModel {
  const model = new TreeModel<CheckTreeItem>({ id: 'root' })
  model.add({ id: 'roads', name: 'Roads' })
  model.add({ id: 'bridges', name: 'Bridges', parent: 'roads', isLeaf: true })
  model.add({
    id: 'lanes',
    name: 'All lanes that are closed to lorries of more than 12 tonnes',
    parent: 'roads',
    isLeaf: true,
  })
  model.add({ id: 'city', name: 'Дороги города', parent: 'roads', isLeaf: true })
  model.add({ id: 'failing', name: 'Fails' })
  model.add({ id: 'slow', name: 'Never responds' })
  model.add({ id: 'empty', name: 'Empty' })
  model.add({ id: 'parks', name: 'Parks', isLeaf: true })
  return model
}

export default ((show) => {
  const loadChildren = ({ id }: CheckTreeItem) => {
    if (id === 'failing') throw new Error('The server is being repaired.')
    return id === 'slow' ? new Promise<void>(() => {}) : undefined
  }
  const size = { width: 320 }
  for (const multiple of [true, false]) {
    const tree = new Tree({ model: makeModel(), label: 'Layers', multiple, loadChildren })
    show(multiple ? 'several leaves' : 'one leaf', tree, size)
    tree.getTreeNodeByItemId('roads')!.open()
    tree.getTreeNodeByItemId('empty')!.open()
    tree.selectItem('city')
  }
}) satisfies Section
