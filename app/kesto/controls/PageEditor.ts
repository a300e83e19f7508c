import richTextTools from 'corvane/nls/richTextTools'
import RichTextEditor from 'toolkit/RichTextEditor'
import ChooseImage from './ChooseImage'

const commands = [
  ...['bold', 'italic', 'underline', 'foreColor', 'hiliteColor', '|'],
  ...['justifyLeft', 'justifyCenter', 'justifyRight', 'justifyFull', '|'],
  ...['insertOrderedList', 'insertUnorderedList', 'indent', 'outdent', '|'],
  ...['createLink', 'unlink', 'pasteFromWord', '|', 'undo', 'redo', '|'],
  ...['chooseImage', '||', 'fontName', 'fontSize', 'formatBlock'],
]

/** The rich-text editor with all its tools, for writing whole pages. */
export default class PageEditor extends RichTextEditor {
  chooseImage: ChooseImage

  constructor(label: string, node?: HTMLElement | string | null) {
    let chooseImage: ChooseImage
    const plugins = { chooseImage: (editor: RichTextEditor) => (chooseImage = new ChooseImage(editor)) }
    super({ commands, plugins, texts: { ...richTextTools, ...kestoNls.richText }, label }, node)
    this.chooseImage = chooseImage!
    Object.assign(this.domNode.style, { width: '100%', height: '100%' })
  }
}
