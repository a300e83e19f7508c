import type CorvaneMap from 'corvane/map'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type { LiveAppConfig } from 'kesto/AppConfig'
import type { CommonType } from 'kesto/controls/DrawBox'
import { applyWidgetOptions, type WidgetOptions } from 'kesto/utils/widgetOptions'
import Control, { type ControlParts } from 'toolkit/Control'
import './css/editors.css'
import type editorManager from './editorManager'
import type GPWidgetConfig from './GPWidgetConfig'
import type { GPParamConfig } from './GPWidgetConfig'
import type texts from './nls/strings.json'

/** Settings pages show editors, too, with a bundle of their own; it has the texts that they need there. */
export type EditorTexts = Partial<typeof texts> &
  Pick<
    typeof texts,
    | 'Feet'
    | 'Kilometers'
    | 'Meter'
    | 'Miles'
    | 'NauticalMiles'
    | 'noFileSelected'
    | 'rasterFormat'
    | 'selectFileToUpload'
    | 'uploadSuccess'
    | 'url'
    | 'useUploadForGPInput'
    | 'useUrlForGPInput'
    | 'Yards'
  >

/** What the manager hands a new editor. */
export interface EditorArguments extends Pick<WidgetOptions, 'style'> {
  param: GPParamConfig
  /** "widget" where a value for the task is given, "setting" where the parameter is configured. */
  context: 'widget' | 'setting'
  /** Not on settings pages. */
  widgetUID?: string
  config?: GPWidgetConfig
  /** Not on settings pages. */
  appConfig?: Partial<LiveAppConfig>
  map: CorvaneMap
  nls: EditorTexts
  editorManager: typeof editorManager
  /** The parameter's default value, for editors that begin with it. */
  value?: unknown
  /** What is shown in the place of an editor. */
  message?: string
  /** For drawing. */
  types?: CommonType[]
  showClear?: boolean
  pointSymbol?: MapSymbol | null
  polylineSymbol?: MapSymbol | null
  polygonSymbol?: MapSymbol | null
}

/** Edits one parameter: its value for the task, or on a settings page what is stored of it. */
export default class BaseEditor extends Control<{ change: [] }> {
  declare param: GPParamConfig
  declare context: EditorArguments['context']
  declare widgetUID?: string
  declare config?: GPWidgetConfig
  declare appConfig?: Partial<LiveAppConfig>
  declare map: CorvaneMap
  declare nls: EditorTexts
  declare editorManager: EditorArguments['editorManager']
  editorName = 'BaseEditor'
  /** The name of the input whose value this editor follows. */
  dependParam = ''

  constructor(given: Partial<EditorArguments>, { baseClass = '', texts = {}, ...parts }: ControlParts = {}) {
    super({ ...parts, texts: { nls: given.nls, ...texts }, baseClass: `kesto-gp-editor-base ${baseClass}` })
    const { style, ...members } = given
    Object.assign(this, members)
    applyWidgetOptions(this, { style })
  }

  /** How screen readers call the field. */
  protected get label(): string {
    return this.param.label || this.param.name
  }

  /** In the form that is stored as the parameter's default value, and that the editor begins with. */
  getValue(): unknown {
    return undefined
  }

  /** Marks what can't be read, and fails with words for the user. */
  reportValidity(): void {}

  /** What the task gets; null where there is nothing. Fails with words for the user, and stops when told to. */
  async getGPValue(_signal?: AbortSignal): Promise<unknown> {
    this.reportValidity()
    return this.getValue() ?? null
  }

  /** Gives a value a JSON form where it has none. */
  wrapGPValue<T>(value: T): T {
    if (!value || (value as { toJson?: unknown }).toJson) return value
    // What is written is a value without a JSON form of its own, or writing it would never end.
    const plain = Array.isArray(value) ? [...value] : typeof value === 'object' ? { ...value } : value
    return Object.assign(Object(value), { toJson: () => plain })
  }

  wrapValueToDeferred<T>(value: T): Promise<T> {
    return Promise.resolve(value)
  }

  /** Hears the value of the input that this one follows. */
  update(_value: unknown): void {}

  /** Empties what the editor shows on the map. */
  clear?(): void

  /** Leaves the map to others. */
  deactivate?(): void
}
