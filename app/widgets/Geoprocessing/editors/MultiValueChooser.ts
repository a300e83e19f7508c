import CheckBox from 'kesto/controls/CheckBox'
import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** Any number of the values that a parameter can have. */
export default class MultiValueChooser extends BaseEditor {
  override editorName = 'MultiValueChooser'
  #boxes = new Map<string, CheckBox>()

  constructor(given: EditorArguments) {
    super(given, { baseClass: 'kesto-gp-editor-choices' })
    this.domNode.role = 'group'
    this.domNode.ariaLabel = this.label
    const { choiceList, defaultValue } = this.param
    const chosen = [defaultValue ?? []].flat().map(String)
    for (const choice of choiceList ?? []) {
      const box = new CheckBox({ text: choice, checked: chosen.includes(String(choice)) })
      this.#boxes.set(choice, this.own(box).placeAt(this))
    }
  }

  override getValue(): string[] {
    return [...this.#boxes].flatMap(([choice, box]) => (box.checked ? choice : []))
  }

  /** None of them is a value of its own where one isn't needed. */
  override async getGPValue(): Promise<string[] | null> {
    const value = this.getValue()
    return value.length || !this.param.required ? value : null
  }
}
