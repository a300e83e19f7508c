import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type Tree from '../_Tree'
import type { CheckTreeItem } from '../TreeModel'

export interface TreeNodeOptions<Item extends CheckTreeItem> {
  item: Item
  tree: Tree<Item>
  /** 0 for the top level. */
  depth: number
  isLeaf?: boolean
  /** Only one radio button in a group can be selected. Without a group, the node has a check box. */
  groupId?: string
}

const template = `
<div role="treeitem" tabindex="-1">
  <div class="row">
    <span class="expander"></span>
    <span class="content" data-attach-point="contentNode">
      <span class="icon" data-attach-point="iconNode" hidden></span>
      <span class="label" data-attach-point="labelNode"></span>
      <small class="note" data-attach-point="noteNode"></small>
    </span>
  </div>
  <div class="state" data-attach-point="stateNode"></div>
  <div role="group" data-attach-point="containerNode"></div>
</div>`

/** An item in a tree, with its row and the items in it. A leaf is selected while `checkNode` is checked. */
export default class TreeNode<Item extends CheckTreeItem = CheckTreeItem> extends Control<{
  'tn-select': [node: TreeNode<Item>]
  'tn-unselect': [node: TreeNode<Item>]
}> {
  declaredClass = 'kesto._TreeNode'
  readonly item: Item
  readonly depth: number
  readonly isLeaf: boolean
  readonly groupId: string
  readonly checkNode: HTMLInputElement
  readonly labelNode = this.attached('labelNode')
  tree: Tree<Item> | null
  /** Whether there are rows for the items in this one. They are created when it is first opened. */
  hasRows = false
  private iconNode = this.attached('iconNode')
  private stateNode = this.attached('stateNode')
  #isLoaded = false

  constructor({ item, tree, depth, isLeaf, groupId = '' }: TreeNodeOptions<Item>) {
    super({ template, baseClass: 'kesto-tree-node' })
    this.item = item
    this.tree = tree
    this.depth = depth
    this.isLeaf = !!isLeaf
    this.groupId = groupId
    const { domNode, labelNode, containerNode } = this
    domNode.classList.add(this.isLeaf ? 'kesto-tree-leaf-node' : 'kesto-tree-not-leaf-node')
    domNode.style.setProperty('--depth', String(depth))
    labelNode.textContent = domNode.ariaLabel = tree.model.getLabel(item)
    this.attached('noteNode').textContent = domNode.ariaDescription = tree.getNote(item) || null
    containerNode.dataset['empty'] = kestoNls.tree.empty

    this.checkNode = make('input', 'kesto-tree-check-node', {
      type: groupId ? 'radio' : 'checkbox',
      name: groupId,
      tabIndex: -1,
      // The row tells screen readers everything.
      ariaHidden: 'true',
      hidden: !this.isLeaf || !!groupId,
    })
    this.attached('contentNode').prepend(this.checkNode)
    this.listen(this.checkNode, 'click', (event) =>
      this.tree?._onCheckNodeClick(this, this.checkNode.checked, event),
    )
    if (this.isLeaf) this.setSelected(false)
    else domNode.ariaExpanded = 'false'
    this.showIcon()
  }

  select(): void {
    if (!this.isLeaf) return
    // The browser unchecks the other radio buttons, but doesn't update their rows.
    if (this.groupId) this.tree?.unselectAllLeafNodeWidgets()
    this.setSelected(true)
  }

  unselect(): void {
    if (this.isLeaf) this.setSelected(false)
  }

  toggleSelect(): void {
    if (this.checkNode.checked) this.unselect()
    else this.select()
  }

  /** For owners that report selections. The tree itself doesn't call this. */
  _onChange(): void {
    if (!this.isLeaf) return
    const timer = setTimeout(() => this.emit(this.checkNode.checked ? 'tn-select' : 'tn-unselect', this), 100)
    this.own({ remove: () => clearTimeout(timer) })
  }

  get isOpen(): boolean {
    return this.domNode.ariaExpanded === 'true'
  }

  /** The items in a branch load when it is first opened and, after a failure, when it is opened again. */
  open(): void {
    if (this.isLeaf || this.isOpen) return
    this.setOpen(true)
    if (!this.hasRows) {
      this.hasRows = true
      this.tree?._showChildren(this)
    }
    if (!this.#isLoaded && this.stateNode.ariaBusy !== 'true') this.loadBranch()
    this.tree?.onOpen(this.item, this)
  }

  close(): void {
    if (this.isOpen) this.setOpen(false)
  }

  toggle(): void {
    if (this.isOpen) this.close()
    else this.open()
  }

  focus(): void {
    this.domNode.focus()
  }

  override destroy(): void {
    this.tree = null
    super.destroy()
  }

  private loadBranch(): void {
    const { tree, item, stateNode } = this
    if (!tree?.loadChildren || tree.model.getChildren(item).length) {
      this.#isLoaded = true
      return
    }
    void this.load(
      (signal) => tree.loadChildren?.(item, signal),
      () => {
        this.#isLoaded = true
        // After "Try again", the focus returns to the row.
        if (document.activeElement === stateNode) this.focus()
      },
      stateNode,
    )
  }

  private setOpen(isOpen: boolean): void {
    this.domNode.ariaExpanded = String(isOpen)
    this.showIcon()
  }

  private setSelected(isSelected: boolean): void {
    this.checkNode.checked = isSelected
    this.domNode.classList.toggle('kesto-tree-selected-leaf-node', isSelected)
    this.domNode[this.groupId ? 'ariaSelected' : 'ariaChecked'] = String(isSelected)
  }

  private showIcon(): void {
    const icon = this.tree?.getIcon(this.item, this.isOpen) ?? ''
    this.iconNode.hidden = !icon
    this.iconNode.style.backgroundImage = icon && `url(${JSON.stringify(icon)})`
  }
}
