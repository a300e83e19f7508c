import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** Says in words what stands in the place of an editor. */
export default class UnsupportEditor extends BaseEditor {
  override editorName = 'UnsupportEditor'

  constructor(given: Partial<EditorArguments>) {
    super(given, { baseClass: 'kesto-gp-editor-unsupport' })
    this.domNode.textContent = given.message ?? ''
  }
}
