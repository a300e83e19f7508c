import Control from 'toolkit/Control'
import make from 'toolkit/make'
import EditableTile, { type EditableTileOptions } from './EditableTile'

export interface TileListOptions<Entry> {
  /** The text of the button that adds an entry. */
  addLabel: string
  getTile(entry: Entry): Omit<EditableTileOptions, 'onEdit' | 'onDelete'>
  /** Opens an editor for an entry, or for a new one. The editor has to pass the result to `putEntry`. */
  edit(entry?: Entry): void
  /** Called after each change, before the entries are shown. It can modify them. */
  arrange?(entries: Entry[]): void
}

/** A settings page's list of items with images. The user can edit, delete, and add items. */
export default class TileList<Entry> extends Control {
  #entries: Entry[] = []
  #tiles: EditableTile[] = []
  #addNode: HTMLElement

  constructor(
    private options: TileListOptions<Entry>,
    node?: HTMLElement | null,
  ) {
    super({ baseClass: 'kesto-editable-tiles' }, node)
    const { addLabel, edit } = options
    this.#addNode = make('button', 'kesto-editable-tile-add', { type: 'button', textContent: addLabel })
    this.listen(this.#addNode, 'click', () => edit())
    this.domNode.append(this.#addNode)
  }

  getValue(): Entry[] {
    return this.#entries
  }

  setValue(entries: readonly Entry[]): void {
    this.#entries = [...entries]
    this.render()
  }

  /** Replaces `previous`, or adds the entry at the end. */
  putEntry(entry: Entry, previous?: Entry): void {
    const index = previous ? this.#entries.indexOf(previous) : -1
    if (index < 0) this.#entries.push(entry)
    else this.#entries[index] = entry
    this.render()
  }

  private delete(entry: Entry): void {
    this.#entries.splice(this.#entries.indexOf(entry), 1)
    this.render()
  }

  private render(): void {
    const { getTile, edit, arrange } = this.options
    const { activeElement } = document
    const focusedIndex = this.#tiles.findIndex(({ domNode }) => domNode.contains(activeElement))
    const isDeleting = !!activeElement?.matches('.kesto-icon-delete')
    arrange?.(this.#entries)
    for (const tile of this.#tiles.splice(0)) tile.destroy()
    this.#tiles = this.#entries.map((entry) =>
      new EditableTile({
        ...getTile(entry),
        onEdit: () => edit(entry),
        onDelete: () => this.delete(entry),
      }).placeAt(this.#addNode, 'before'),
    )
    // For keyboard users, keep the focus at the same position, on the tile that is there now.
    if (focusedIndex < 0) return
    const tile = this.#tiles[focusedIndex]?.domNode
    const next = tile?.querySelector<HTMLElement>(`.kesto-icon-${isDeleting ? 'delete' : 'edit'}`)
    ;(next ?? this.#addNode).focus()
  }
}
