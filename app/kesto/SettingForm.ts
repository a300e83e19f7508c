import type { Texts } from 'toolkit/i18n'
import BaseWidgetSetting from './BaseWidgetSetting'
import Message from './controls/Message'

/** Anything with a value that can be read and set: a control, an input of the template, or a plain object. */
type Field = { getValue(): unknown; setValue(value: never): void } | { value: unknown }

interface Conversion {
  /**
   * Converts the configured value to the one that the field shows. With undefined, the field shows its initial value.
   */
  // biome-ignore lint/suspicious/noExplicitAny: a configuration can contain anything
  show?: (configured: any) => unknown
  /** Converts the field's value to the configured one. With undefined, the configuration doesn't change. */
  // biome-ignore lint/suspicious/noExplicitAny: each field has different values
  store?: (shown: any) => unknown
}

interface Binding extends Conversion {
  keys: string[]
  field: Field
  /** The value that the field was created with. */
  initial: unknown
}

/** Controls that can validate their value. */
interface Validatable {
  domNode: HTMLElement
  invalidMessage: string
  validate(): boolean
  focus(): void
}

/**
 * A settings page whose fields are bound to properties of the configuration. `setConfig` and `getConfig` need no code:
 *
 *     export default class Setting extends SettingForm<Config, typeof texts> {
 *       unit = this.bound('scalebar.unit', this.radioGroup('unit', ['english', 'metric']))
 *       places = this.bound('places', this.numberBox('places', 'placesText', { min: 0, value: 3 }))
 *     }
 *
 * If the configuration lacks a property, the field shows the one from the class's `defaults`, or else its initial
 * value. Until the page has loaded, and if that fails, `getConfig` returns what was stored. After that, it updates the
 * bound properties, and leaves everything else unchanged.
 */
export default class SettingForm<
  Config extends Record<string, unknown> = Record<string, unknown>,
  Nls extends Texts = Texts,
> extends BaseWidgetSetting<Nls> {
  declare config: Config
  #bindings: Binding[] = []
  #shownDefaults = new Map<Field, unknown>()
  protected isFilled = false
  /** Whether the page needs a map. Without one, it shows an error and returns what was stored. */
  protected needsMap = false

  /** Binds a field to the configuration's property at a path. */
  protected bound<F extends Field>(path: string, field: F, conversion: Conversion = {}): F {
    this.#bindings.push({ ...conversion, keys: path.split('.'), field, initial: read(field) })
    return field
  }

  override startup(): void {
    super.startup()
    this.setConfig(this.config ?? {})
  }

  override setConfig(config: Config): void {
    this.config = config
    this.isFilled = false
    const withDefaults = this.defaults ? { ...this.defaults, ...config } : config
    const completed = this.needsMap && !this.map ? throwNoMap : this.complete(withDefaults)
    if (typeof completed !== 'function') this.fill(completed)
    else void this.load(completed, (found) => config === this.config && this.fill(found))
  }

  /** Returns false if the value of a field is invalid. Then the user has been notified, and the field has the focus. */
  override getConfig(): Config | false {
    if (!this.isFilled) return this.config
    const bindings = this.#bindings.filter(({ field }) => !this.showsDefault(field))
    const invalidField = bindings.map(({ field }) => field).filter(isInvalid)[0] as Validatable | undefined
    if (invalidField) {
      // The focus returns here when the message is closed.
      invalidField.focus()
      new Message({ text: invalidField.invalidMessage })
      return false
    }
    for (const { keys, field, store = identity } of bindings) {
      const value = store(read(field))
      if (value !== undefined) setValueAt(this.config, keys, value)
    }
    return this.config
  }

  /** Completes a configuration before it is shown, or returns a function that loads what is missing. */
  protected complete(config: Config): Config | ((signal: AbortSignal) => Promise<Config>) {
    return config
  }

  private fill(config: Config): void {
    for (const { keys, field, initial, show = identity } of this.#bindings)
      write(field, show(getValueAt(config, keys)) ?? initial)
    this.#shownDefaults.clear()
    this.isFilled = true
    this.onFilled()
  }

  /** Called when the fields show the configuration. */
  protected onFilled(): void {}

  /** Shows the widget's default in an empty field. It is stored only if the user changes it. */
  protected fillInDefault(field: Field, value: unknown): void {
    if (!value || read(field) || this.destroyed) return
    this.#shownDefaults.set(field, value)
    write(field, value)
  }

  /** Whether a field still shows the default that `fillInDefault` has set. */
  protected showsDefault(field: Field): boolean {
    return this.#shownDefaults.has(field) && read(field) === this.#shownDefaults.get(field)
  }
}

const identity = (value: unknown) => value

function throwNoMap(): never {
  throw new Error(kestoNls.layerChooserFromMap.failed)
}

function read(field: Field): unknown {
  return 'getValue' in field ? field.getValue() : field.value
}

function write(field: Field, value: unknown): void {
  if ('setValue' in field) field.setValue(value as never)
  else field.value = value
}

/** Whether a field's value is invalid. Hidden fields aren't checked. */
function isInvalid(field: Field & Partial<Validatable>): boolean {
  return !!field.validate && !field.domNode?.closest('[hidden]') && !field.validate()
}

function getValueAt(record: unknown, keys: string[]): unknown {
  return keys.reduce((value, key) => (isRecord(value) ? value[key] : undefined), record)
}

function setValueAt(record: Record<string, unknown>, keys: string[], value: unknown): void {
  const last = keys.at(-1)!
  let parent = record
  for (const [index, key] of keys.slice(0, -1).entries()) {
    // A number is the index of an array.
    if (!isRecord(parent[key])) parent[key] = Number.isInteger(Number(keys[index + 1])) ? [] : {}
    parent = parent[key] as Record<string, unknown>
  }
  parent[last] = value
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}
