import Control from 'toolkit/Control'
import type RichTextEditor from 'toolkit/RichTextEditor'
import type { EditorPlugin } from 'toolkit/RichTextEditor'
import { drawIcon } from 'toolkit/richText/icons'
import { escapeHTML } from 'toolkit/template'
import ImageChooser from './ImageChooser'

/** The rich-text editor's tool that puts a picture from the user's machine into the text. */
export default class ChooseImage extends Control implements EditorPlugin {
  button?: ImageChooser
  /** The id of the last picture inserted. */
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
    // The chooser lies over the tool's picture.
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
