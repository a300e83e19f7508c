import jsapi from 'corvane/nls/jsapi'
import NumberBox from 'toolkit/NumberBox'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import requireValid from './requireValid'

const texts = jsapi.widgets.attributeInspector

class NumberEditor extends BaseEditor {
  #box: NumberBox

  constructor(args: EditorArguments, options: ConstructorParameters<typeof NumberBox>[0]) {
    super(args, { baseClass: 'kesto-gp-editor-number' })
    this.#box = this.own(new NumberBox({ label: this.label, ...options })).placeAt(this)
    const { defaultValue } = this.param
    if (defaultValue != null && defaultValue !== '') this.#box.setValue(Number(defaultValue))
  }

  override getValue(): number | null {
    return this.#box.getValue() ?? null
  }

  override reportValidity(): void {
    requireValid(this.#box)
  }
}

export class LongNumberEditor extends NumberEditor {
  override editorName = 'LongNumberEditor'

  constructor(args: EditorArguments) {
    super(args, { step: 1, invalidMessage: texts.NLS_validationInt })
  }
}

export class DoubleNumberEditor extends NumberEditor {
  override editorName = 'DoubleNumberEditor'

  constructor(args: EditorArguments) {
    super(args, { invalidMessage: texts.NLS_validationFlt })
  }
}
