import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import BaseEditor, { type EditorArguments } from '../BaseEditor'

/** Edits a list of values. Each has the editor for its type. */
export default class MultiValueEditor extends BaseEditor {
  override editorName = 'MultiValueEditor'
  #list = make('ul')
  #editors: BaseEditor[] = []

  constructor(args: EditorArguments) {
    super(args, { baseClass: 'kesto-gp-editor-values' })
    this.domNode.role = 'group'
    this.domNode.ariaLabel = this.label
    const addButton = make('button', 'kesto-btn kesto-btn-vacation', { type: 'button' })
    addButton.textContent = kestoNls.rendererChooser.addValue
    this.listen(addButton, 'click', () => {
      this.#add().domNode.querySelector<HTMLElement>('input, select, textarea')?.focus()
    })
    this.domNode.append(this.#list, addButton)
    const { defaultValue } = this.param
    const values = [defaultValue ?? []].flat()
    for (const value of values.length ? values : [undefined]) this.#add(value)
  }

  override getValue(): unknown[] {
    return this.#editors.map((editor) => editor.getValue()).filter(hasValue)
  }

  override reportValidity(): void {
    for (const editor of this.#editors) editor.reportValidity()
  }

  override async getGPValue(): Promise<unknown[] | null> {
    const values = await Promise.all(this.#editors.map((editor) => editor.getGPValue()))
    const filled = values.filter(hasValue)
    return filled.length ? filled : null
  }

  #add(defaultValue?: unknown): BaseEditor {
    const { param, config, appConfig, context } = this
    // Another widget may have set its own texts in the meantime.
    this.editorManager.setNls(this.nls)
    const dataType = param.dataType.replace(/^.*?:/, '')
    const editor = this.own(
      this.editorManager.createEditor(
        { name: '', label: this.label, dataType, ...(defaultValue !== undefined && { defaultValue }) },
        'input',
        context,
        { uid: this.widgetUID, config, appConfig },
      ),
    )
    const item = make('li')
    const removeButton = make('button', 'remove', { type: 'button' })
    removeButton.title = removeButton.ariaLabel = kestoNls.rendererChooser.delete
    this.listen(removeButton, 'click', (event) => {
      if (isSecondClick(event)) return
      this.#editors = this.#editors.filter((other) => other !== editor)
      editor.destroy()
      item.remove()
    })
    item.append(editor.domNode, removeButton)
    this.#list.append(item)
    editor.startup()
    this.#editors.push(editor)
    return editor
  }
}

function hasValue(value: unknown): boolean {
  return value != null && value !== ''
}
