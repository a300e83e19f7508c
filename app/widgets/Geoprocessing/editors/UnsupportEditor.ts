import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** Shows a message instead of an editor. */
export default class UnsupportEditor extends BaseEditor {
  override editorName = 'UnsupportEditor'

  constructor(args: Partial<EditorArguments>) {
    super(args, { baseClass: 'kesto-gp-editor-unsupport' })
    this.domNode.textContent = args.message ?? ''
  }
}
