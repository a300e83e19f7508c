import Control from 'toolkit/Control'
import type RichTextEditor from 'toolkit/RichTextEditor'
import type { EditorPlugin } from 'toolkit/RichTextEditor'
import { drawIcon } from 'toolkit/richText/icons'
import { escapeHTML } from 'toolkit/template'
import ImageChooser from './ImageChooser'

/** The rich-text editor's tool that inserts an image from the user's computer. */
export default class ChooseImage extends Control implements EditorPlugin {
  button?: ImageChooser
  /** The ID of the last inserted image. */
  currentImageId = ''
  disabled = false

  constructor(private editor: RichTextEditor) {
    super({ template: '<span class="tool"></span>' })
    this.domNode.append(drawIcon('image'))
  }

  setToolbar(toolbar: HTMLElement): void {
    this.createFileInput()
    toolbar.append(this.domNode)
  }

  createFileInput(): void {
    const button = new ImageChooser({ label: kestoNls.richText.chooseImage })
    // The image chooser covers the tool's icon, to get its clicks.
    Object.assign(button.domNode.style, { position: 'absolute', inset: '0' })
    button.on('image-change', (source) => this.insertTempImage(source))
    this.button = this.own(button.placeAt(this.domNode))
  }

  updateState(): void {
    if (this.button) this.button.disabled = this.disabled
  }

  insertTempImage(source: string): void {
    this.currentImageId = `img_${Date.now()}`
    this.editor.insertHTML(`<img id="${this.currentImageId}" src="${escapeHTML(source)}" alt="">`)
  }
}
