import showIcon from 'kesto/utils/showIcon'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import showMarkup from 'toolkit/showMarkup'

export interface ImageNodeOptions {
  img?: string
  /** Shows where there is no picture, or where it doesn't come. */
  standIn: string
  /** May hold markup, which is sanitised. */
  label: string
  /** Lie over the picture, which shows until they have come. */
  tiles?: HTMLImageElement[]
}

const template = `
<button type="button" aria-pressed="false">
  <span class="picture" data-attach-point="picture"><img alt="" draggable="false" data-attach-point="image"></span>
  <span class="label" data-attach-point="labelNode"></span>
</button>`

/** A tile with a picture and a name below it. One of a grid can be selected. */
export default class ImageNode extends Control {
  label: string

  constructor({ img, standIn, label, tiles = [] }: ImageNodeOptions) {
    super({ template, baseClass: 'kesto-bookmark-image-node' })
    this.label = label
    showIcon(this.attached<HTMLImageElement>('image'), img, standIn)
    this.attached('picture').append(...tiles)
    const node = this.attached('labelNode')
    showMarkup(node, label)
    this.domNode.title = stripHTML(label)
    this.listen(this.domNode, 'click', () => this.highLight())
  }

  highLight(): void {
    for (const node of this.domNode.parentElement?.querySelectorAll('.kesto-bookmark-image-node') ?? []) {
      const isThis = node === this.domNode
      node.classList.toggle('kesto-state-selected', isThis)
      node.ariaPressed = String(isThis)
    }
  }
}
