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
  /** What the tree contains, for screen readers. */
  label?: string
  /** False: only one leaf can be selected. */
  multiple?: boolean
  /** False: a click on a branch's row calls `onClick`, and only its arrow opens the branch. */
  openOnClick?: boolean
  /** Whether the root has its own row. */
  showRoot?: boolean
  isLeafItem?: (item: Item) => boolean
  /**
   * Adds the items in a branch to the model when the branch is first opened, unless the model already has some. The
   * branch shows that they are loading, or what failed. After a failure, opening it calls this again. Don't add
   * anything after `signal` is aborted.
   */
  loadChildren?: (item: Item, signal: AbortSignal) => Promise<void> | void
  /** The URL of an item's icon, or an empty string for none. */
  getIcon?: (item: Item, isOpen: boolean) => string
  /** A short note that distinguishes items with the same name. */
  getNote?: (item: Item) => string
  onClick?: (item: Item, node: TreeNode<Item>, event: Event) => void
  onOpen?: (item: Item, node: TreeNode<Item>) => void
}

interface ItemSelection<Item extends CheckTreeItem> {
  item: Item
  treeNode: TreeNode<Item>
}

/**
 * A tree in which the user selects one leaf or, with `multiple`, any number. It shows the items of its model, and
 * follows its changes. Rows are created when their branch is first opened, and only leaves with a row can be selected.
 */
export default class Tree<Item extends CheckTreeItem = CheckTreeItem> extends Control<{
  'item-select': [choice: ItemSelection<Item>]
  'item-unselect': [choice: ItemSelection<Item>]
}> {
  declaredClass = 'kesto._Tree'
  readonly model: TreeModel<Item>
  readonly multiple: boolean
  readonly openOnClick: boolean
  readonly showRoot: boolean
  readonly uniqueId = `tree_${getRandomString()}`
  loadChildren?: TreeOptions<Item>['loadChildren']
  #nodes = new Map<string, TreeNode<Item>>()
  /** The only row that Tab stops at. */
  #tabStop?: TreeNode<Item>
  #typeAhead = new TypeAhead()

  constructor(options: TreeOptions<Item>, node?: HTMLElement | string | null) {
    super({ template: '<div role="tree"></div>', baseClass: 'kesto-tree' }, node)
    applyWidgetOptions(this, options)
    this.model = options.model
    this.multiple = options.multiple ?? true
    this.openOnClick = options.openOnClick ?? true
    this.showRoot = options.showRoot ?? false
    const { isLeafItem, loadChildren, getIcon, getNote, onClick, onOpen } = options
    const hooks = { isLeafItem, loadChildren, getIcon, getNote, onClick, onOpen }
    Object.assign(this, Object.fromEntries(Object.entries(hooks).filter(([, hook]) => hook)))
    this.domNode.ariaLabel = options.label ?? null
    this.domNode.ariaMultiSelectable = String(this.multiple)

    if (this.showRoot) this.addNode(this.model.root)
    else for (const item of this.model.getChildren(this.model.root)) this.addNode(item)
    this.own(this.model.on('add', (item) => this.handleAdd(item)))
    this.own(this.model.on('remove', (item) => this.removeNode(item)))
    this.own({
      remove: () => {
        for (const treeNode of this.#nodes.values()) treeNode.destroy()
      },
    })
    this.listen(this.domNode, 'click', (event) => this.handleClick(event))
    this.listen(this.domNode, 'keydown', (event) => this.handleKey(event))
    this.listen(this.domNode, 'focusin', ({ target }) => this.setTabStop(this.nodeAt(target)))
  }

  getSelectedItems(): Item[] {
    return this.getAllTreeNodeWidgets()
      .filter(({ checkNode }) => checkNode.checked)
      .map(({ item }) => item)
  }

  /** All items that have a row. This also updates their `selected` property. */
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

  /** If only one leaf can be selected, the others are deselected. */
  selectNodeWidget(node: TreeNode<Item>): void {
    node.select()
  }

  unselectAllLeafNodeWidgets(): void {
    for (const node of this.getAllLeafTreeNodeWidgets()) node.unselect()
  }

  getAllLeafTreeNodeWidgets(): TreeNode<Item>[] {
    return this.getAllTreeNodeWidgets().filter(({ isLeaf }) => isLeaf)
  }

  /** From top to bottom, including rows in closed branches. */
  getAllTreeNodeWidgets(): TreeNode<Item>[] {
    return this.findNodes('.kesto-tree-node')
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

  /** Called when a leaf was clicked, after the selection has changed. Owners can replace this or attach to it. */
  onClick(_item: Item, _node: TreeNode<Item>, _event: Event): void {}

  /** Called when a branch was opened. Owners can replace this or attach to it. */
  onOpen(_item: Item, _node: TreeNode<Item>): void {}

  /** For owners that report selections. The tree itself doesn't call this. */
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
    const isCheckNode = (event.target as Element | null)?.classList.contains('kesto-tree-check-node')
    if (node.isLeaf && !isCheckNode) {
      if (this.multiple) node.toggleSelect()
      else this.selectNodeWidget(node)
    }
    return [item, node, event]
  }

  /** The browser reverts a check box whose click was canceled, so change it in a later task. */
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

  /** Creates the rows in a branch when it is first opened. */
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
    if (!this.#tabStop) this.setTabStop(node)
  }

  /** Creates a row for a new item if its siblings have rows. */
  private handleAdd(item: Item): void {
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
    if (this.#tabStop?.domNode.isConnected) return
    const next = parent ?? this.getAllTreeNodeWidgets()[0]
    this.#tabStop = undefined
    this.setTabStop(next)
    if (hadFocus) next?.focus()
  }

  private setTabStop(node: TreeNode<Item> | undefined): void {
    if (!node || node === this.#tabStop) return
    if (this.#tabStop) this.#tabStop.domNode.tabIndex = -1
    this.#tabStop = node
    node.domNode.tabIndex = 0
  }

  private handleClick(event: MouseEvent): void {
    const target = event.target as Element
    const node = target.closest('.row') && this.nodeAt(target)
    if (!node) return
    node.focus()
    if (!node.isLeaf && (this.openOnClick || target.matches('.expander'))) this.toggleBranch(node)
    else this.click(node, event)
  }

  /**
   * Opens or closes a branch. If the current row is in a branch that closes, the branch's row becomes the current one.
   */
  private toggleBranch(node: TreeNode<Item>): void {
    node.toggle()
    if (node.domNode.contains(this.#tabStop!.domNode)) this.setTabStop(node)
  }

  private handleKey(event: KeyboardEvent): void {
    const node = this.nodeAt(event.target)
    // Buttons in a row handle their own keys.
    if (!node || event.target instanceof HTMLButtonElement) return
    if (event.ctrlKey || event.metaKey || event.altKey) return
    const visibleNodes = this.findNodes('.kesto-tree-node:not([aria-expanded="false"] .kesto-tree-node)')
    const index = visibleNodes.indexOf(node)
    const [openKey, closeKey] = isRTL ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
    const actions: Record<string, () => void> = {
      ArrowDown: () => visibleNodes[index + 1]?.focus(),
      ArrowUp: () => visibleNodes[index - 1]?.focus(),
      Home: () => visibleNodes[0]?.focus(),
      End: () => visibleNodes.at(-1)?.focus(),
      [openKey!]: () => (node.isOpen ? this.nodeAt(node.containerNode.firstChild)?.focus() : node.open()),
      [closeKey!]: () => (node.isOpen ? node.close() : this.nodeAt(node.domNode.parentElement)?.focus()),
      Enter: () => this.activate(node, event),
    }
    const labels = visibleNodes.map(({ labelNode }) => labelNode)
    const matchIndex = actions[event.key] ? undefined : this.#typeAhead.find(event.key, labels, index)
    if (actions[event.key]) actions[event.key]!()
    else if (matchIndex !== undefined) visibleNodes[matchIndex]!.focus()
    else if (event.key === ' ') this.activate(node, event)
    else return
    event.preventDefault()
  }

  private activate(node: TreeNode<Item>, event: Event): void {
    if (node.isLeaf || !this.openOnClick) this.click(node, event)
    else this.toggleBranch(node)
  }

  private nodeAt(target: EventTarget | null): TreeNode<Item> | undefined {
    const node = target instanceof Element ? target.closest('.kesto-tree-node') : null
    return node ? (controlOf(node) as TreeNode<Item> | undefined) : undefined
  }

  private findNodes(selector: string): TreeNode<Item>[] {
    return [...this.domNode.querySelectorAll(selector)].map((node) => controlOf(node) as TreeNode<Item>)
  }
}
