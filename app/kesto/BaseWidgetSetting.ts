import type CorvaneMap from 'corvane/map'
import Control from 'toolkit/Control'
import type { Texts } from 'toolkit/i18n'
import NumberBox, { type NumberBoxOptions } from 'toolkit/NumberBox'
import ValidationTextBox, { type TextBoxOptions } from 'toolkit/ValidationTextBox'
import type { LiveAppConfig, WidgetElement } from './AppConfig'
import CheckBox, { type CheckBoxOptions } from './controls/CheckBox'
import Choice from './controls/Choice'
import LayerChoice, { type LayerChoiceOptions } from './controls/LayerChoice'
import RadioBtn from './controls/RadioBtn'

export interface SettingOptions extends Partial<WidgetElement> {
  nls?: Texts
  defaults?: object
  templateString?: string
  appConfig?: LiveAppConfig
  map?: CorvaneMap
  class?: string
}

/** What `getConfig` gives: the edited configuration, at once or later, or false when the input can't be taken. */
export type EditedConfig = Record<string, unknown> | false

/**
 * Base of every settings page. The builder's host makes it, shows a configuration with `setConfig` and
 * asks for the edited one with `getConfig`; a page that answers false has told the user why.
 */
export default class BaseWidgetSetting<Nls extends Texts = Texts> extends Control {
  static baseClass = ''
  static templateString = '<div></div>'
  /** What holds where a configuration says nothing, as on the widget's own class. */
  static defaults?: object
  /** As the class says it in a plain field. */
  declare templateString?: string

  declare nls: Nls
  declare appConfig: LiveAppConfig
  declare map: CorvaneMap
  declare folderUrl: string

  id = ''
  config: Record<string, unknown> = {}
  /** The same with what the folder's `config.json` says now. */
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

  /** Runs once when the page is made, after all its fields are set. */
  postCreate(): void {}

  setConfig(_config: Record<string, unknown>): void {}

  getConfig(): EditedConfig | Promise<EditedConfig> | undefined {
    return undefined
  }

  /** Has the host's OK button wait until what the page shows can be taken. */
  protected allowOk(isComplete: boolean): void {
    this.emit('allow-ok', isComplete)
  }

  _onWindowResize(): void {
    this.resize()
  }

  /** A check box at an attach point, with the text of the same name or another one. */
  protected checkBox(
    place: string,
    text: string & keyof Nls = place,
    options: CheckBoxOptions = {},
  ): CheckBox {
    return this.own(new CheckBox({ text: String(this.nls[text]), ...options }, this.attached(place)))
  }

  /** A field for a text, at an attach point and with a name of the page's texts; so is the next one. */
  protected textBox(
    place: string,
    text: '' | (string & keyof Nls),
    options: TextBoxOptions = {},
  ): ValidationTextBox {
    return this.own(
      new ValidationTextBox({ label: String(this.nls[text]), ...options }, this.attached(place)),
    )
  }

  protected numberBox(place: string, text: string & keyof Nls, options: NumberBoxOptions = {}): NumberBox {
    return this.own(new NumberBox({ label: String(this.nls[text]), ...options }, this.attached(place)))
  }

  /** The layers of the map, best inside the label that names the choice. */
  protected layerChoice(place: string, options: Omit<LayerChoiceOptions, 'map'> = {}): LayerChoice {
    return this.own(new LayerChoice({ map: this.map, ...options }, this.attached(place)))
  }

  /**
   * Radio buttons for values, each before the text in the element at the attach point `${text}Node`. `values`
   * names the texts by value, or lists values that are the texts' names, too.
   */
  protected choice<Value extends string>(
    group: string,
    values: Record<Value, string & keyof Nls> | readonly (Value & keyof Nls)[],
  ): Choice<Value> {
    const texts = Array.isArray(values) ? values.map((value) => [value, value]) : Object.entries(values)
    const buttons = texts.map(([value, text]) => [
      value,
      this.radioButton(`${text}Node`, text, group, () => {
        choice.value = value
      }),
    ])
    const choice = new Choice<Value>(new Map(buttons as [Value, RadioBtn][]))
    return choice
  }

  /** A radio button before the text in the element at an attach point; a click anywhere in that chooses it. */
  protected radioButton(
    place: string,
    text: string & keyof Nls,
    group: string,
    choose: () => void,
  ): RadioBtn {
    const node = this.attached(place)
    const button = this.own(new RadioBtn({ group: `${this.id}_${group}`, label: String(this.nls[text]) }))
    button.placeAt(node.querySelector('span')!, 'before')
    this.listen(node, 'click', choose)
    return button
  }
}
