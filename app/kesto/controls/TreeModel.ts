import Evented from 'toolkit/Evented'

export type ItemId = string | number

/** What a tree shows; owners add members of their own. */
export interface CheckTreeItem {
  /** Unique in its model; 3 and "3" are the same. */
  id: ItemId
  /** What stands in the item's row. */
  name?: string
  /** The id of the item that it lies in; without one it lies in the root. */
  parent?: ItemId
  /** It can be chosen, and nothing lies in it. */
  isLeaf?: boolean
  /** Whether it was chosen when the tree last handed it out. */
  selected?: boolean
}

/**
 * The items of a tree, which follows whatever is added and removed:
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

  /** In the order in which they were added. */
  getChildren(item: Item): readonly Item[] {
    return this.#children.get(String(item.id)) ?? []
  }

  getLabel(item: Item): string {
    return item.name ?? ''
  }

  /** The item that another lies in; none for the root. */
  getParent(item: Item): Item | undefined {
    return item === this.root ? undefined : this.get(item.parent ?? this.root.id)
  }

  /** Comes last in its parent, which must be there. */
  add(item: Item): void {
    const parent = this.getParent(item)
    if (!parent || this.get(item.id)) throw new Error(`An item "${item.id}" can't be added to the tree.`)
    this.#items.set(String(item.id), item)
    const siblings = this.#children.get(String(parent.id))
    if (siblings) siblings.push(item)
    else this.#children.set(String(parent.id), [item])
    this.emit('add', item)
  }

  /** With all that lies in it; the root stays. */
  remove(id: ItemId): void {
    const item = this.get(id)
    const parent = item && this.getParent(item)
    if (!parent) return
    const siblings = this.#children.get(String(parent.id))!
    siblings.splice(siblings.lastIndexOf(item), 1)
    this.drop(item)
  }

  /** Removes all that lies in an item, or everything. */
  empty(item: Item = this.root): void {
    for (const child of [...this.getChildren(item)].reverse()) this.remove(child.id)
  }

  /** The upper ones first, so that a tree takes whole branches away at once. */
  private drop(item: Item): void {
    const children = this.getChildren(item)
    this.#items.delete(String(item.id))
    this.#children.delete(String(item.id))
    this.emit('remove', item)
    for (const child of children) this.drop(child)
  }
}
