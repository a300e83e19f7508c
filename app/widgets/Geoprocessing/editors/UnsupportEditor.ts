import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** Shows a message instead of an editor. */
export default class UnsupportEditor extends BaseEditor {
  override editorName = 'UnsupportEditor'

  constructor(given: Partial<EditorArguments>) {
    super(given, { baseClass: 'kesto-gp-editor-unsupport' })
    this.domNode.textContent = given.message ?? ''
  }
}
