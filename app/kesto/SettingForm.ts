import type { Texts } from 'toolkit/i18n'
import BaseWidgetSetting from './BaseWidgetSetting'
import Message from './controls/Message'

/** What shows a value and takes another one: a control, an input of the template, or a mere record. */
type Field = { getValue(): unknown; setValue(value: never): void } | { value: unknown }

interface Conversion {
  /** From the configured value to the one that the field shows; undefined shows the field as it was made. */
  // biome-ignore lint/suspicious/noExplicitAny: a configuration may hold anything
  show?: (configured: any) => unknown
  /** From the field's value to the configured one; undefined leaves the configuration as it is. */
  // biome-ignore lint/suspicious/noExplicitAny: each field has values of its own
  store?: (shown: any) => unknown
}

interface Binding extends Conversion {
  keys: string[]
  field: Field
  /** What the field was made with. */
  initial: unknown
}

/** What some controls can tell of their value. */
interface Checked {
  domNode: HTMLElement
  invalidMessage: string
  validate(): boolean
  focus(): void
}

/**
 * A settings page whose fields are bound to places of the configuration, from which `setConfig` and
 * `getConfig` follow:
 *
 *     export default class Setting extends SettingForm<Config, typeof texts> {
 *       unit = this.bound('scalebar.unit', this.choice('unit', ['english', 'metric']))
 *       places = this.bound('places', this.numberBox('places', 'placesText', { min: 0, value: 3 }))
 *     }
 *
 * What the configuration doesn't say is shown as the class's `defaults` has it, or else as the field was
 * made. Until a page is filled, and when that failed, `getConfig` gives back what was stored; of a filled
 * page it takes what the fields know, and everything else stays.
 */
export default class SettingForm<
  Config extends Record<string, unknown> = Record<string, unknown>,
  Nls extends Texts = Texts,
> extends BaseWidgetSetting<Nls> {
  declare config: Config
  #bindings: Binding[] = []
  #proposed = new Map<Field, unknown>()
  protected isFilled = false
  /** Without a map, the page says that there are no layers, and gives back what was stored. */
  protected needsMap = false

  /** Ties a field to the place of the configuration that the path names. */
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
    const shown = this.defaults ? { ...this.defaults, ...config } : config
    const whole = this.needsMap && !this.map ? missLayers : this.complete(shown)
    if (typeof whole !== 'function') this.fill(whole)
    else void this.load(whole, (found) => config === this.config && this.fill(found))
  }

  /** False when a field has something that can't be taken; the user has been told, and is back there. */
  override getConfig(): Config | false {
    if (!this.isFilled) return this.config
    const bindings = this.#bindings.filter(({ field }) => !this.isProposed(field))
    const wrong = bindings.map(({ field }) => field).filter(isWrong)[0] as Checked | undefined
    if (wrong) {
      // The user is back there once the message is closed.
      wrong.focus()
      new Message({ text: wrong.invalidMessage })
      return false
    }
    for (const { keys, field, store = same } of bindings) {
      const value = store(read(field))
      if (value !== undefined) put(this.config, keys, value)
    }
    return this.config
  }

  /** What is shown in place of a configuration that doesn't say enough, or how to find that out. */
  protected complete(config: Config): Config | ((signal: AbortSignal) => Promise<Config>) {
    return config
  }

  private fill(config: Config): void {
    for (const { keys, field, initial, show = same } of this.#bindings)
      write(field, show(find(config, keys)) ?? initial)
    this.#proposed.clear()
    this.isFilled = true
    this.onFilled()
  }

  /** The fields show the configuration. */
  protected onFilled(): void {}

  /**
   * Shows in an empty field what the widget takes while nothing is configured. It isn't stored, unless somebody
   * puts something else in its place.
   */
  protected propose(field: Field, value: unknown): void {
    if (!value || read(field) || this.destroyed) return
    this.#proposed.set(field, value)
    write(field, value)
  }

  /** Whether a field still shows what was proposed. */
  protected isProposed(field: Field): boolean {
    return this.#proposed.has(field) && read(field) === this.#proposed.get(field)
  }
}

const same = (value: unknown) => value

function missLayers(): never {
  throw new Error(kestoNls.layerChooserFromMap.failed)
}

function read(field: Field): unknown {
  return 'getValue' in field ? field.getValue() : field.value
}

function write(field: Field, value: unknown): void {
  if ('setValue' in field) field.setValue(value as never)
  else field.value = value
}

/** Nobody is asked for what the page doesn't show. */
function isWrong(field: Field & Partial<Checked>): boolean {
  return !!field.validate && !field.domNode?.closest('[hidden]') && !field.validate()
}

function find(record: unknown, keys: string[]): unknown {
  return keys.reduce((value, key) => (isRecord(value) ? value[key] : undefined), record)
}

function put(record: Record<string, unknown>, keys: string[], value: unknown): void {
  const last = keys.at(-1)!
  let place = record
  for (const [index, key] of keys.slice(0, -1).entries()) {
    // A number is a place in a list.
    if (!isRecord(place[key])) place[key] = Number.isInteger(Number(keys[index + 1])) ? [] : {}
    place = place[key] as Record<string, unknown>
  }
  place[last] = value
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}
