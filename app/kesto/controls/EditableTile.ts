import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import './css/editableTile.css'

export interface EditableTileOptions {
  imageUrl: string
  title: string
  /** Prefix for the CSS classes of the tile and its parts: "map-item" gives "map-item-div", "map-item-title" ... */
  prefix: string
  /** Why the item can't be used as it is. Shown with a warning icon. */
  warning?: string
  /** Elements that represent the item if it has no image. */
  previewNodes?: Node[]
  onEdit(): void
  onDelete(): void
}

const template = `
<div class="kesto-editable-tile \${prefix}-div kesto-float-leading">
  <div class="\${prefix}-bg">
    <div class="picture \${prefix}-thumbnail" data-attach-point="pictureNode"></div>
    <div class="title \${prefix}-title" title="\${title}">\${title}</div>
    <button type="button" class="icon \${prefix}-detail-icon kesto-icon-edit" title="\${edit}" aria-label="\${edit}: \${title}" data-attach-point="editNode"></button>
    <button type="button" class="icon \${prefix}-delete-icon kesto-icon-delete" title="\${remove}" aria-label="\${remove}: \${title}" data-attach-point="deleteNode"></button>
  </div>
</div>`

/** An item in a list on a settings page, with its image and buttons to edit and delete it. */
export default class EditableTile extends Control {
  constructor({ imageUrl, warning, previewNodes = [], onEdit, onDelete, ...texts }: EditableTileOptions) {
    const { edit, deleteRow: remove } = kestoNls.simpleTable
    super({ template, texts: { ...texts, edit, remove } })
    const pictureNode = this.attached('pictureNode')
    pictureNode.style.backgroundImage = `url(${JSON.stringify(imageUrl)})`
    pictureNode.append(...previewNodes)
    if (warning) {
      pictureNode.style.border = '1px solid red'
      const className = `warning ${texts.prefix}-warning-icon kesto-icon kesto-icon-error`
      pictureNode.after(make('span', className, { title: warning, role: 'img', ariaLabel: warning }))
    }
    for (const [name, callback] of [
      ['editNode', onEdit],
      ['deleteNode', onDelete],
    ] as const)
      this.listen(this.attached(name), 'click', (event) => {
        event.stopPropagation()
        if (!isSecondClick(event)) callback()
      })
  }
}
