import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import type { Texts } from 'toolkit/i18n'
import NumberBox, { type NumberBoxOptions } from 'toolkit/NumberBox'
import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'
import type { LiveAppConfig, WidgetElement } from './AppConfig'
import CheckBox, { type CheckBoxOptions } from './controls/CheckBox'
import LayerChoice, { type LayerChoiceOptions } from './controls/LayerChoice'
import RadioBtn from './controls/RadioBtn'
import RadioGroup from './controls/RadioGroup'

export interface SettingOptions extends Partial<WidgetElement> {
  nls?: Texts
  defaults?: object
  templateString?: string
  appConfig?: LiveAppConfig
  map?: CorvaneMap
  class?: string
}

/** What `getConfig` returns: the edited configuration, or false if the input isn't valid. */
export type EditedConfig = Record<string, unknown> | false

/**
 * Base class of all settings pages. The builder's host creates the page, shows a configuration with `setConfig`, and
 * gets the edited one with `getConfig`. A page that returns false has already told the user why.
 */
export default class BaseWidgetSetting<Nls extends Texts = Texts> extends Control {
  static baseClass = ''
  static templateString = '<div></div>'
  /** Default settings, as in the widget's own class. */
  static defaults?: object
  /** A template that the page's class defines as a plain field. */
  declare templateString?: string

  declare nls: Nls
  declare appConfig: LiveAppConfig
  declare map: CorvaneMap
  declare folderUrl: string

  id = ''
  config: Record<string, unknown> = {}
  /** The static `defaults`, updated from the folder's `config.json`. */
  defaults = (this.constructor as typeof BaseWidgetSetting).defaults

  constructor(options: SettingOptions = {}, node?: HTMLElement | string | null) {
    const { class: className = '', templateString, ...element } = options
    super(
      {
        template: templateString ?? new.target.templateString,
        texts: element,
        baseClass: `${className} ${new.target.baseClass}`,
      },
      node,
    )
    Object.assign(this, element)
    if (this.id) this.domNode.id = this.id
    this.listen(window, 'resize', () => this._onWindowResize())
  }

  /** Called once, after all fields are set. */
  postCreate(): void {}

  setConfig(_config: Record<string, unknown>): void {}

  getConfig(): EditedConfig | Promise<EditedConfig> | undefined {
    return undefined
  }

  /** Enables the host's OK button if the input is complete, and disables it otherwise. */
  protected allowOk(isComplete: boolean): void {
    this.emit('allow-ok', isComplete)
  }

  _onWindowResize(): void {
    this.resize()
  }

  /** Creates a check box at an attach point. By default, its text has the same name. */
  protected checkBox(
    attachPoint: string,
    textKey: string & keyof Nls = attachPoint,
    options: CheckBoxOptions = {},
  ): CheckBox {
    return this.own(new CheckBox({ text: String(this.nls[textKey]), ...options }, this.attached(attachPoint)))
  }

  /** Creates a text field at an attach point, labeled with one of the page's texts. `numberBox` does so for numbers. */
  protected textBox(
    attachPoint: string,
    textKey: '' | (string & keyof Nls),
    options: TextBoxOptions = {},
  ): ValidationTextBox {
    return this.own(
      new ValidationTextBox({ label: String(this.nls[textKey]), ...options }, this.attached(attachPoint)),
    )
  }

  protected numberBox(
    attachPoint: string,
    textKey: string & keyof Nls,
    options: NumberBoxOptions = {},
  ): NumberBox {
    return this.own(
      new NumberBox({ label: String(this.nls[textKey]), ...options }, this.attached(attachPoint)),
    )
  }

  /** Creates a list of the map's layers. Its attach point should be inside the list's label. */
  protected layerChoice(attachPoint: string, options: Omit<LayerChoiceOptions, 'map'> = {}): LayerChoice {
    return this.own(new LayerChoice({ map: this.map, ...options }, this.attached(attachPoint)))
  }

  /**
   * Creates radio buttons, each before the text in the element at the attach point `${textKey}Node`. `values` maps
   * values to the keys of their texts, or lists values that are keys of texts themselves.
   */
  protected createRadioGroup<Value extends string>(
    group: string,
    values: Record<Value, string & keyof Nls> | readonly (Value & keyof Nls)[],
  ): RadioGroup<Value> {
    const entries = Array.isArray(values) ? values.map((value) => [value, value]) : Object.entries(values)
    const buttons = entries.map(([value, textKey]) => [
      value,
      this.radioButton(`${textKey}Node`, textKey, group, () => {
        radioGroup.value = value
      }),
    ])
    const radioGroup = new RadioGroup<Value>(new Map(buttons as [Value, RadioBtn][]))
    return radioGroup
  }

  /** Creates a radio button before the text in the element at an attach point. A click on the element selects it. */
  protected radioButton(
    attachPoint: string,
    textKey: string & keyof Nls,
    group: string,
    select: () => void,
  ): RadioBtn {
    const node = this.attached(attachPoint)
    const button = this.own(new RadioBtn({ group: `${this.id}_${group}`, label: String(this.nls[textKey]) }))
    button.placeAt(node.querySelector('span')!, 'before')
    this.listen(node, 'click', select)
    return button
  }
}
