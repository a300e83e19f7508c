import type { Context } from '../Endpoints'
import readURL from '../readURL'
import ServiceFault from '../ServiceFault'
import type { FileValue, Input, SingleType, Task } from './Task'

/** The limit for inputs that accept several values. */
const maxValues = 2000

/** Reads a task's inputs from the parameters of a request. */
export default function readValues(
  { inputs }: Task,
  parameters: Record<string, string | undefined>,
  context: Context,
): Record<string, unknown> {
  const texts = new Map(Object.entries(parameters).map(([name, text]) => [name.toLowerCase(), text]))
  return Object.fromEntries(
    Object.entries(inputs).map(([name, input]) => [
      name,
      readInput(name, input, texts.get(name.toLowerCase()), context),
    ]),
  )
}

function readInput(name: string, input: Input, text: string | undefined, context: Context): unknown {
  const raw = text?.trim() ? text : input.value
  if (raw === undefined) {
    if (input.optional) return
    throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  }
  const [, elementType] = /^GPMultiValue:(\w+)$/.exec(input.dataType) ?? []
  const value = elementType
    ? listOf(name, raw).map((part) => readValue(name, elementType, part))
    : readValue(name, input.dataType, raw)
  if (Array.isArray(value) && !value.length && !input.optional && input.value === undefined)
    throw new ServiceFault(400, `The parameter "${name}" is an empty list.`)
  const choices = choicesOf(input, context)
  const invalid = choices && [value].flat().find((part) => !choices.includes(String(part)))
  if (invalid !== undefined) {
    throw new ServiceFault(400, `The parameter "${name}" can't be "${invalid}".`, [
      `It can be ${choices!.join(', ')}.`,
    ])
  }
  return value
}

export function choicesOf({ choices }: Input, context: Context): readonly string[] | undefined {
  return typeof choices === 'function' ? choices(context) : choices
}

function listOf(name: string, raw: unknown): unknown[] {
  const list = typeof raw === 'string' ? parse(raw) : raw
  if (!Array.isArray(list)) throw new ServiceFault(400, `The parameter "${name}" must be a list.`)
  if (list.length > maxValues)
    throw new ServiceFault(413, `The parameter "${name}" can't have more than ${maxValues} values.`)
  return list
}

function readValue(name: string, type: string, raw: unknown): unknown {
  const value = readers[type as SingleType](raw)
  if (value === undefined)
    throw new ServiceFault(400, `The parameter "${name}" isn't ${typeDescriptions[type as SingleType]}.`)
  return value
}

/** Each reads text or an element of a JSON list, and returns undefined if it's invalid. */
const readers: Record<SingleType, (raw: unknown) => unknown> = {
  GPString: (raw) => (typeof raw === 'object' ? JSON.stringify(raw) : String(raw)),
  GPBoolean: (raw) => ({ true: true, false: false })[String(raw).toLowerCase()],
  GPDouble: numberOf,
  GPLong: (raw) => (Number.isInteger(numberOf(raw)) ? numberOf(raw) : undefined),
  GPDate: (raw) => {
    const { date = raw } = recordOf(raw) as { date?: unknown }
    return numberOf(date) ?? (Number.isNaN(Date.parse(String(date))) ? undefined : Date.parse(String(date)))
  },
  // Clients omit a distance of zero.
  GPLinearUnit: (raw) => {
    const { distance = 0, units } = recordOf(raw) as { distance?: unknown; units?: unknown }
    return typeof units === 'string' && numberOf(distance) !== undefined
      ? { distance: numberOf(distance), units }
      : undefined
  },
  GPDataFile: fileOf,
  GPRasterDataLayer: fileOf,
  GPFeatureRecordSetLayer: featureSetOf,
  GPRecordSet: featureSetOf,
}

const typeDescriptions: Record<SingleType, string> = {
  GPString: 'text',
  GPBoolean: '"true" or "false"',
  GPDouble: 'a number',
  GPLong: 'a whole number',
  GPDate: 'a date',
  GPLinearUnit: 'a distance with its units',
  GPDataFile: 'a file with its URL or item ID',
  GPRasterDataLayer: 'a raster with its URL or item ID',
  GPFeatureRecordSetLayer: 'a set of features',
  GPRecordSet: 'a set of records',
}

function numberOf(raw: unknown): number | undefined {
  const value = typeof raw === 'string' && !raw.trim() ? Number.NaN : Number(raw)
  return typeof raw === 'object' || !Number.isFinite(value) ? undefined : value
}

function fileOf(raw: unknown): FileValue | undefined {
  const { url, itemID } = recordOf(raw) as Record<string, unknown>
  if (typeof itemID === 'string' && itemID) return { itemID }
  return typeof url === 'string' && readURL(url) ? { url } : undefined
}

function featureSetOf(raw: unknown): unknown {
  const set = recordOf(raw) as { features?: unknown }
  const isValid =
    Array.isArray(set.features) &&
    set.features.every(
      (feature) => feature && typeof feature === 'object' && typeof (feature.geometry ?? {}) === 'object',
    )
  return isValid ? set : undefined
}

function recordOf(raw: unknown): object {
  const value = typeof raw === 'string' ? parse(raw) : raw
  return value && typeof value === 'object' ? value : {}
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
