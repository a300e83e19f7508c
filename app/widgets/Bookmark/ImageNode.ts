import showIcon from 'kesto/utils/showIcon'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import showMarkup from 'toolkit/showMarkup'

export interface ImageNodeOptions {
  img?: string
  /** The image to show if there is no other, or if it can't be loaded. */
  fallbackImg: string
  /** Can contain HTML, which is sanitized. */
  label: string
  /** Map tiles that cover the image once they have loaded. */
  tiles?: HTMLImageElement[]
}

const template = `
<button type="button" aria-pressed="false">
  <span class="picture" data-attach-point="picture"><img alt="" draggable="false" data-attach-point="image"></span>
  <span class="label" data-attach-point="labelNode"></span>
</button>`

/** A tile with an image and a name below it. One tile of a grid can be selected. */
export default class ImageNode extends Control {
  label: string

  constructor({ img, fallbackImg, label, tiles = [] }: ImageNodeOptions) {
    super({ template, baseClass: 'kesto-bookmark-image-node' })
    this.label = label
    showIcon(this.attached<HTMLImageElement>('image'), img, fallbackImg)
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
