import Evented from 'toolkit/Evented'

export type ItemId = string | number

/** An item in a tree. Owners can add their own properties. */
export interface CheckTreeItem {
  /** Unique in the model. 3 and "3" are the same. */
  id: ItemId
  /** The text in the item's row. */
  name?: string
  /** The ID of the item that contains this one; the root by default. */
  parent?: ItemId
  /** Whether the item is a leaf, which can be selected but can't contain others. */
  isLeaf?: boolean
  /** Whether the item was selected when the tree last returned it. */
  selected?: boolean
}

/**
 * The items of a tree. The tree updates when items are added or removed:
 *
 *     const model = new TreeModel<CheckTreeItem>({ id: 'root' })
 *     model.add({ id: 1, name: 'Roads' })
 *     model.add({ id: 2, name: 'Bridges', parent: 1, isLeaf: true })
 */
export default class TreeModel<Item extends CheckTreeItem = CheckTreeItem> extends Evented<{
  add: [item: Item]
  remove: [item: Item]
}> {
  #items = new Map<string, Item>()
  #children = new Map<string, Item[]>()

  constructor(readonly root: Item) {
    super()
    this.#items.set(String(root.id), root)
  }

  get(id: ItemId): Item | undefined {
    return this.#items.get(String(id))
  }

  /** The children in the order in which they were added. */
  getChildren(item: Item): readonly Item[] {
    return this.#children.get(String(item.id)) ?? []
  }

  getLabel(item: Item): string {
    return item.name ?? ''
  }

  /** The item that contains another one, or undefined for the root. */
  getParent(item: Item): Item | undefined {
    return item === this.root ? undefined : this.get(item.parent ?? this.root.id)
  }

  /** Adds an item at the end of its parent, which must exist. */
  add(item: Item): void {
    const parent = this.getParent(item)
    if (!parent || this.get(item.id)) throw new Error(`An item "${item.id}" can't be added to the tree.`)
    this.#items.set(String(item.id), item)
    const siblings = this.#children.get(String(parent.id))
    if (siblings) siblings.push(item)
    else this.#children.set(String(parent.id), [item])
    this.emit('add', item)
  }

  /** Removes an item with everything in it. The root can't be removed. */
  remove(id: ItemId): void {
    const item = this.get(id)
    const parent = item && this.getParent(item)
    if (!parent) return
    const siblings = this.#children.get(String(parent.id))!
    siblings.splice(siblings.lastIndexOf(item), 1)
    this.removeBranch(item)
  }

  /** Removes everything in an item; by default, everything in the tree. */
  empty(item: Item = this.root): void {
    for (const child of [...this.getChildren(item)].reverse()) this.remove(child.id)
  }

  /** Removes parents first, so that a tree can remove whole branches at once. */
  private removeBranch(item: Item): void {
    const children = this.getChildren(item)
    this.#items.delete(String(item.id))
    this.#children.delete(String(item.id))
    this.emit('remove', item)
    for (const child of children) this.removeBranch(child)
  }
}
