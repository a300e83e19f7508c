import CheckBox from 'kesto/controls/CheckBox'
import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** Selects any number of the values that a parameter allows. */
export default class MultiValueChooser extends BaseEditor {
  override editorName = 'MultiValueChooser'
  #boxes = new Map<string, CheckBox>()

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-choices' })
    this.domNode.role = 'group'
    this.domNode.ariaLabel = this.label
    const { choiceList, defaultValue } = this.param
    const selected = [defaultValue ?? []].flat().map(String)
    for (const choice of choiceList ?? []) {
      const box = new CheckBox({ text: choice, checked: selected.includes(String(choice)) })
      this.#boxes.set(choice, this.own(box).placeAt(this))
    }
  }

  override getValue(): string[] {
    return [...this.#boxes].flatMap(([choice, box]) => (box.checked ? choice : []))
  }

  /** For an optional parameter, an empty selection is also a value. */
  override async getGPValue(): Promise<string[] | null> {
    const value = this.getValue()
    return value.length || !this.param.required ? value : null
  }
}
