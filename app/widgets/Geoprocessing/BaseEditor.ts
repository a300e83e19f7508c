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

/** Settings pages also show editors, but pass their own texts, which include only those that the editors need there. */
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

/** What the manager passes to a new editor. */
export interface EditorArguments extends Pick<WidgetOptions, 'style'> {
  param: GPParamConfig
  /** "widget" to enter a value for the task, or "setting" to configure the parameter. */
  context: 'widget' | 'setting'
  /** Missing on settings pages. */
  widgetUID?: string
  config?: GPWidgetConfig
  /** Missing on settings pages. */
  appConfig?: Partial<LiveAppConfig>
  map: CorvaneMap
  nls: EditorTexts
  editorManager: typeof editorManager
  /** The parameter's default value, for editors that start with it. */
  value?: unknown
  /** The text to show instead of an editor. */
  message?: string
  /** Options for drawing: this one and those that follow. */
  types?: CommonType[]
  showClear?: boolean
  pointSymbol?: MapSymbol | null
  polylineSymbol?: MapSymbol | null
  polygonSymbol?: MapSymbol | null
}

/** Edits one parameter: its value for the task, or its configuration on a settings page. */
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

  constructor(args: Partial<EditorArguments>, { baseClass = '', texts = {}, ...parts }: ControlParts = {}) {
    super({ ...parts, texts: { nls: args.nls, ...texts }, baseClass: `kesto-gp-editor-base ${baseClass}` })
    const { style, ...members } = args
    Object.assign(this, members)
    applyWidgetOptions(this, { style })
  }

  /** The field's name for screen readers. */
  protected get label(): string {
    return this.param.label || this.param.name
  }

  /** Returns the value in the form in which it is stored as the parameter's default value. */
  getValue(): unknown {
    return undefined
  }

  /** Marks invalid input, and throws an error with a message for the user. */
  reportValidity(): void {}

  /** Returns the value for the task, or null if there is none. Errors have a message for the user. */
  async getGPValue(_signal?: AbortSignal): Promise<unknown> {
    this.reportValidity()
    return this.getValue() ?? null
  }

  /** Adds `toJson` to a value that doesn't have it. */
  wrapGPValue<T>(value: T): T {
    if (!value || (value as { toJson?: unknown }).toJson) return value
    // Return a copy without `toJson`, or serializing it would never end.
    const plain = Array.isArray(value) ? [...value] : typeof value === 'object' ? { ...value } : value
    return Object.assign(Object(value), { toJson: () => plain })
  }

  wrapValueToDeferred<T>(value: T): Promise<T> {
    return Promise.resolve(value)
  }

  /** Called with the value of the input that this editor follows. */
  update(_value: unknown): void {}

  /** Removes what the editor shows on the map. */
  clear?(): void

  /** Stops using the map, so that other tools can. */
  deactivate?(): void
}
