import { nameOf } from 'corvane/layers/fieldText'
import type Control from 'toolkit/Control'
import NumberBox from 'toolkit/NumberBox'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import DayBox from '../controls/DayBox'
import FilteringSelect, { type Entry } from '../controls/FilteringSelect'
import { getUniqueValues } from '../utils/layers'
import { isValidNumber, localizeNumber } from '../utils/texts'
import type { FilterFieldInfo } from './FilterFields'

/** A value as filters store it, or null if there is none. */
export type StoredValue = string | number | null

export function hasValue(value: StoredValue | undefined): value is string | number {
  return value !== undefined && value !== null && value !== ''
}

/** An input for one stored value. */
export interface Box {
  control: Control & { required: boolean; reportValidity(): boolean; focus(): void }
  read(): StoredValue
  write(value: StoredValue | undefined): void
}

/** The field to compare, and the layer that it belongs to. */
export interface ComparedField {
  field: FilterFieldInfo
  fields: FilterFieldInfo[]
  url: string
  /** Reads the field's distinct values, instead of requesting them from `url`. */
  readValues?: ReadValues
  /** The box's name for screen readers. */
  label: string
}

export type ReadValues = (
  field: string,
  options: { signal: AbortSignal; timeout: number },
) => Promise<unknown[]>

/** Milliseconds after which loading a list of values fails. */
const loadTimeout = 15_000

function createTextBox({ label }: ComparedField): Box {
  const control = new ValidationTextBox({ label, invalidMessage: kestoNls.filterBuilder.needText })
  return { control, read: () => control.value, write: (value) => (control.value = String(value ?? '')) }
}

function createNumberBox({ label }: ComparedField): Box {
  const control = new NumberBox({ label, invalidMessage: kestoNls.filterBuilder.needNumber })
  return {
    control,
    read: () => control.getValue() ?? null,
    write: (value) => control.setValue(toNumber(value) ?? undefined),
  }
}

function createDayBox({ label }: ComparedField): Box {
  const control = new DayBox({ label, invalidMessage: kestoNls.filterBuilder.needDay })
  return {
    control,
    read: () => control.getValue()?.toDateString() ?? null,
    write: (value) => control.setValue(value ? new Date(value) : undefined),
  }
}

/** Lists the codes of the field's domain by name. The first one is selected initially. */
function createCodeBox({ field, label }: ComparedField): Box {
  const codes = field.domain?.codedValues ?? []
  const entries = codes.map(({ code, name }) => ({ value: toStoredValue(field, code), label: name }))
  return createSelectBox(field, new FilteringSelect({ label, entries, value: entries[0]?.value }))
}

/** Lists the field's distinct values. A stored value is valid even if the service doesn't list it. */
function createDistinctBox({ field, label, url, readValues }: ComparedField): Box {
  const formatValue = (value: StoredValue) =>
    nameOf(value, field.domain) ??
    (field.shortType === 'number' ? localizeNumber(value) : null) ??
    String(value ?? '')
  const empty = kestoNls.filterBuilder.notListed
  const control = new FilteringSelect<StoredValue>({ label, keepsUnlisted: true, formatValue, empty })
  void control.loadEntries(async (signal) => {
    const options = { signal, timeout: loadTimeout }
    const values = await (readValues?.(field.name, options) ?? getUniqueValues(url, field.name, options))
    const entries = values.map((rawValue) => {
      const value = toStoredValue(field, rawValue)
      return { value, label: formatValue(value) }
    })
    return entries.filter((entry) => entry.label !== '')
  })
  return createSelectBox(field, control)
}

/** Lists the other fields of the same kind. */
function createFieldBox({ field, fields, label }: ComparedField): Box {
  const others = fields.filter(({ name, shortType }) => name !== field.name && shortType === field.shortType)
  const entries: Entry<StoredValue>[] = others.map(({ name, displayName }) => ({
    value: name,
    label: displayName,
  }))
  const control = new FilteringSelect({ label, entries, value: entries[0]?.value })
  // A column can have a number as its name, such as "2024".
  return { ...createSelectBox(field, control), write: (value) => control.setValue(value) }
}

function createSelectBox({ shortType }: FilterFieldInfo, control: FilteringSelect<StoredValue>): Box {
  return {
    control,
    read: () => control.getValue() ?? (shortType === 'string' ? '' : null),
    // Values that were read from a clause may be strings.
    write: (value) => control.setValue((shortType === 'number' ? toNumber(value) : null) ?? value),
  }
}

function toStoredValue({ shortType }: FilterFieldInfo, value: unknown): StoredValue {
  return shortType === 'number' ? toNumber(value) : String(value ?? '')
}

function toNumber(value: unknown): number | null {
  const number = value === '' || value === null ? Number.NaN : Number(value)
  return isValidNumber(number) ? number : null
}

const boxFactories = {
  string: createTextBox,
  number: createNumberBox,
  date: createDayBox,
  code: createCodeBox,
  distinct: createDistinctBox,
  field: createFieldBox,
} satisfies Record<string, (compared: ComparedField) => Box>

export default boxFactories
