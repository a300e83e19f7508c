import Control, { controlOf } from 'toolkit/Control'
import TypeAhead from 'toolkit/TypeAhead'
import { getRandomString } from '../utils/texts'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import type TreeModel from './TreeModel'
import type { CheckTreeItem, ItemId } from './TreeModel'
import TreeNode, { type TreeNodeOptions } from './tree/TreeNode'
import './css/tree.css'

export { type CheckTreeItem, TreeNode }

export interface TreeOptions<Item extends CheckTreeItem> extends WidgetOptions {
  model: TreeModel<Item>
  /** What the tree holds, as screen readers say it. */
  label?: string
  /** False: one leaf at most is chosen. */
  multiple?: boolean
  /** False: a click on a branch's row goes to `onClick`, and only its arrow opens it. */
  openOnClick?: boolean
  /** The root has a row of its own. */
  showRoot?: boolean
  isLeafItem?: (item: Item) => boolean
  /**
   * Adds to the model what lies in a branch that is opened for the first time, if the model knows nothing of it
   * yet. The branch says that it loads, and what failed; then it is asked again. After `signal` it adds nothing.
   */
  loadChildren?: (item: Item, signal: AbortSignal) => Promise<void> | void
  /** The address of an item's picture; the empty text for none. */
  getIcon?: (item: Item, isOpen: boolean) => string
  /** Tells items of one name apart, in a few quiet words. */
  getNote?: (item: Item) => string
  onClick?: (item: Item, node: TreeNode<Item>, event: Event) => void
  onOpen?: (item: Item, node: TreeNode<Item>) => void
}

interface Choice<Item extends CheckTreeItem> {
  item: Item
  treeNode: TreeNode<Item>
}

/**
 * A tree whose leaves can be chosen: any number, or one. It shows the items of its model and follows it; rows are
 * made when the branch that they lie in is first opened, and only what has a row can be chosen.
 */
export default class Tree<Item extends CheckTreeItem = CheckTreeItem> extends Control<{
  'item-select': [choice: Choice<Item>]
  'item-unselect': [choice: Choice<Item>]
}> {
  declaredClass = 'kesto._Tree'
  readonly model: TreeModel<Item>
  readonly multiple: boolean
  readonly openOnClick: boolean
  readonly showRoot: boolean
  readonly uniqueId = `tree_${getRandomString()}`
  loadChildren?: TreeOptions<Item>['loadChildren']
  #nodes = new Map<string, TreeNode<Item>>()
  /** The one row that the tab key stops at. */
  #current?: TreeNode<Item>
  #typing = new TypeAhead()

  constructor(options: TreeOptions<Item>, node?: HTMLElement | string | null) {
    super({ template: '<div role="tree"></div>', baseClass: 'kesto-tree' }, node)
    applyWidgetOptions(this, options)
    this.model = options.model
    this.multiple = options.multiple ?? true
    this.openOnClick = options.openOnClick ?? true
    this.showRoot = options.showRoot ?? false
    const { isLeafItem, loadChildren, getIcon, getNote, onClick, onOpen } = options
    const given = { isLeafItem, loadChildren, getIcon, getNote, onClick, onOpen }
    Object.assign(this, Object.fromEntries(Object.entries(given).filter(([, hook]) => hook)))
    this.domNode.ariaLabel = options.label ?? null
    this.domNode.ariaMultiSelectable = String(this.multiple)

    if (this.showRoot) this.addNode(this.model.root)
    else for (const item of this.model.getChildren(this.model.root)) this.addNode(item)
    this.own(this.model.on('add', (item) => this.follow(item)))
    this.own(this.model.on('remove', (item) => this.removeNode(item)))
    this.own({
      remove: () => {
        for (const treeNode of this.#nodes.values()) treeNode.destroy()
      },
    })
    this.listen(this.domNode, 'click', (event) => this.press(event))
    this.listen(this.domNode, 'keydown', (event) => this.pressKey(event))
    this.listen(this.domNode, 'focusin', ({ target }) => this.makeCurrent(this.nodeAt(target)))
  }

  getSelectedItems(): Item[] {
    return this.getAllTreeNodeWidgets()
      .filter(({ checkNode }) => checkNode.checked)
      .map(({ item }) => item)
  }

  /** Those that have a row, each with its `selected` brought up to date. */
  getAllItems(): Item[] {
    return this.getAllTreeNodeWidgets().map(({ item, checkNode }) =>
      Object.assign(item, { selected: checkNode.checked }),
    )
  }

  getFilteredItems(accepts: (item: Item) => unknown): Item[] {
    return this.getAllItems().filter((item) => accepts(item))
  }

  getTreeNodeByItemId(id: ItemId): TreeNode<Item> | null {
    return this.#nodes.get(String(id)) ?? null
  }

  selectItem(id: ItemId): void {
    const node = this.getTreeNodeByItemId(id)
    if (node?.isLeaf) this.selectNodeWidget(node)
  }

  unselectItem(id: ItemId): void {
    this.getTreeNodeByItemId(id)?.unselect()
  }

  /** Where only one leaf may be chosen, the others are cleared. */
  selectNodeWidget(node: TreeNode<Item>): void {
    node.select()
  }

  unselectAllLeafNodeWidgets(): void {
    for (const node of this.getAllLeafTreeNodeWidgets()) node.unselect()
  }

  getAllLeafTreeNodeWidgets(): TreeNode<Item>[] {
    return this.getAllTreeNodeWidgets().filter(({ isLeaf }) => isLeaf)
  }

  /** From top to bottom, also those that are folded away. */
  getAllTreeNodeWidgets(): TreeNode<Item>[] {
    return this.find('.kesto-tree-node')
  }

  isLeafItem(item: Item): boolean {
    return !!item?.isLeaf
  }

  removeItem(id: ItemId): void {
    this.model.remove(id)
  }

  getIcon(_item: Item, _isOpen: boolean): string {
    return ''
  }

  getNote(_item: Item): string {
    return ''
  }

  /** For owners to replace or attach to: a leaf was clicked, and the choice shows it. */
  onClick(_item: Item, _node: TreeNode<Item>, _event: Event): void {}

  /** For owners to replace or attach to: a branch was opened. */
  onOpen(_item: Item, _node: TreeNode<Item>): void {}

  /** For owners that tell of choices; the tree itself doesn't call it. */
  _onTreeNodeSelect(treeNode: TreeNode<Item>): void {
    this.emit('item-select', { item: treeNode.item, treeNode })
  }

  _onTreeNodeUnselect(treeNode: TreeNode<Item>): void {
    this.emit('item-unselect', { item: treeNode.item, treeNode })
  }

  _createTreeNode(options: TreeNodeOptions<Item>): TreeNode<Item> {
    const isLeaf = this.isLeafItem(options.item)
    return new TreeNode({ ...options, isLeaf, groupId: this.multiple ? '' : this.uniqueId })
  }

  /** Runs before every `onClick`. */
  _kestoBeforeClick(item: Item, node: TreeNode<Item>, event: Event): [Item, TreeNode<Item>, Event] {
    const isOfCheckNode = (event.target as Element | null)?.classList.contains('kesto-tree-check-node')
    if (node.isLeaf && !isOfCheckNode) {
      if (this.multiple) node.toggleSelect()
      else this.selectNodeWidget(node)
    }
    return [item, node, event]
  }

  /** The browser undoes the change of an element whose click is stopped, so it is made a turn later. */
  _onCheckNodeClick(node: TreeNode<Item>, isChecked: boolean, event: Event): void {
    event.preventDefault()
    event.stopPropagation()
    node.focus()
    setTimeout(() => {
      if (!node.tree) return
      if (isChecked) this.selectNodeWidget(node)
      else node.unselect()
      this.click(node, event)
    })
  }

  /** Makes the rows of a branch that is opened for the first time. */
  _showChildren(node: TreeNode<Item>): void {
    for (const item of this.model.getChildren(node.item)) this.addNode(item, node)
  }

  private click(node: TreeNode<Item>, event: Event): void {
    this.onClick(...this._kestoBeforeClick(node.item, node, event))
  }

  private addNode(item: Item, parent?: TreeNode<Item>): void {
    const node = this._createTreeNode({ item, tree: this, depth: parent ? parent.depth + 1 : 0 })
    this.#nodes.set(String(item.id), node)
    node.placeAt(parent ?? this)
    node.startup()
    if (!this.#current) this.makeCurrent(node)
  }

  /** An item that was added gets a row where its neighbours have theirs. */
  private follow(item: Item): void {
    const parent = this.model.getParent(item)!
    const node = this.getTreeNodeByItemId(parent.id)
    if (node ? node.hasRows : parent === this.model.root) this.addNode(item, node ?? undefined)
  }

  private removeNode(item: Item): void {
    const node = this.getTreeNodeByItemId(item.id)
    if (!node) return
    const hadFocus = node.domNode.contains(document.activeElement)
    const parent = this.nodeAt(node.domNode.parentElement)
    this.#nodes.delete(String(item.id))
    node.destroy()
    if (this.#current?.domNode.isConnected) return
    const next = parent ?? this.getAllTreeNodeWidgets()[0]
    this.#current = undefined
    this.makeCurrent(next)
    if (hadFocus) next?.focus()
  }

  private makeCurrent(node: TreeNode<Item> | undefined): void {
    if (!node || node === this.#current) return
    if (this.#current) this.#current.domNode.tabIndex = -1
    this.#current = node
    node.domNode.tabIndex = 0
  }

  private press(event: MouseEvent): void {
    const target = event.target as Element
    const node = target.closest('.row') && this.nodeAt(target)
    if (!node) return
    node.focus()
    if (!node.isLeaf && (this.openOnClick || target.matches('.expander'))) this.fold(node)
    else this.click(node, event)
  }

  /** Whoever stood in a branch that closes stands at its row. */
  private fold(node: TreeNode<Item>): void {
    node.toggle()
    if (node.domNode.contains(this.#current!.domNode)) this.makeCurrent(node)
  }

  private pressKey(event: KeyboardEvent): void {
    const node = this.nodeAt(event.target)
    // What stands in a row has keys of its own.
    if (!node || event.target instanceof HTMLButtonElement) return
    if (event.ctrlKey || event.metaKey || event.altKey) return
    const shown = this.find('.kesto-tree-node:not([aria-expanded="false"] .kesto-tree-node)')
    const at = shown.indexOf(node)
    const [inward, outward] = isRTL ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
    const actions: Record<string, () => void> = {
      ArrowDown: () => shown[at + 1]?.focus(),
      ArrowUp: () => shown[at - 1]?.focus(),
      Home: () => shown[0]?.focus(),
      End: () => shown.at(-1)?.focus(),
      [inward!]: () => (node.isOpen ? this.nodeAt(node.containerNode.firstChild)?.focus() : node.open()),
      [outward!]: () => (node.isOpen ? node.close() : this.nodeAt(node.domNode.parentElement)?.focus()),
      Enter: () => this.choose(node, event),
    }
    const labels = shown.map(({ labelNode }) => labelNode)
    const found = actions[event.key] ? undefined : this.#typing.find(event.key, labels, at)
    if (actions[event.key]) actions[event.key]!()
    else if (found !== undefined) shown[found]!.focus()
    else if (event.key === ' ') this.choose(node, event)
    else return
    event.preventDefault()
  }

  private choose(node: TreeNode<Item>, event: Event): void {
    if (node.isLeaf || !this.openOnClick) this.click(node, event)
    else this.fold(node)
  }

  private nodeAt(target: EventTarget | null): TreeNode<Item> | undefined {
    const node = target instanceof Element ? target.closest('.kesto-tree-node') : null
    return node ? (controlOf(node) as TreeNode<Item> | undefined) : undefined
  }

  private find(selector: string): TreeNode<Item>[] {
    return [...this.domNode.querySelectorAll(selector)].map((node) => controlOf(node) as TreeNode<Item>)
  }
}
