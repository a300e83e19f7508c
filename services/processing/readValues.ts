import type { Context } from '../Endpoints'
import readURL from '../readURL'
import ServiceFault from '../ServiceFault'
import type { FileValue, Input, SingleType, Task } from './Task'

/** The limit for inputs that accept several values. */
const mostValues = 2000

/** Reads a task's inputs from the parameters of a request. */
export default function readValues(
  { inputs }: Task,
  parameters: Record<string, string | undefined>,
  context: Context,
): Record<string, unknown> {
  const given = new Map(Object.entries(parameters).map(([name, text]) => [name.toLowerCase(), text]))
  return Object.fromEntries(
    Object.entries(inputs).map(([name, input]) => [
      name,
      valueIn(name, input, given.get(name.toLowerCase()), context),
    ]),
  )
}

function valueIn(name: string, input: Input, text: string | undefined, context: Context): unknown {
  const given = text?.trim() ? text : input.value
  if (given === undefined) {
    if (input.optional) return
    throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  }
  const [, element] = /^GPMultiValue:(\w+)$/.exec(input.dataType) ?? []
  const value = element
    ? listOf(name, given).map((part) => read(name, element, part))
    : read(name, input.dataType, given)
  if (Array.isArray(value) && !value.length && !input.optional && input.value === undefined)
    throw new ServiceFault(400, `The parameter "${name}" is an empty list.`)
  const choices = choicesOf(input, context)
  const wrong = choices && [value].flat().find((part) => !choices.includes(String(part)))
  if (wrong !== undefined) {
    throw new ServiceFault(400, `The parameter "${name}" can't be "${wrong}".`, [
      `It can be ${choices!.join(', ')}.`,
    ])
  }
  return value
}

export function choicesOf({ choices }: Input, context: Context): readonly string[] | undefined {
  return typeof choices === 'function' ? choices(context) : choices
}

function listOf(name: string, given: unknown): unknown[] {
  const list = typeof given === 'string' ? parse(given) : given
  if (!Array.isArray(list)) throw new ServiceFault(400, `The parameter "${name}" must be a list.`)
  if (list.length > mostValues)
    throw new ServiceFault(413, `The parameter "${name}" can't have more than ${mostValues} values.`)
  return list
}

function read(name: string, type: string, given: unknown): unknown {
  const value = readers[type as SingleType](given)
  if (value === undefined)
    throw new ServiceFault(400, `The parameter "${name}" isn't ${words[type as SingleType]}.`)
  return value
}

/** Each reads text or an element of a JSON list, and returns undefined if it's invalid. */
const readers: Record<SingleType, (given: unknown) => unknown> = {
  GPString: (given) => (typeof given === 'object' ? JSON.stringify(given) : String(given)),
  GPBoolean: (given) => ({ true: true, false: false })[String(given).toLowerCase()],
  GPDouble: numberOf,
  GPLong: (given) => (Number.isInteger(numberOf(given)) ? numberOf(given) : undefined),
  GPDate: (given) => {
    const { date = given } = recordOf(given) as { date?: unknown }
    return numberOf(date) ?? (Number.isNaN(Date.parse(String(date))) ? undefined : Date.parse(String(date)))
  },
  // Clients omit a distance of zero.
  GPLinearUnit: (given) => {
    const { distance = 0, units } = recordOf(given) as { distance?: unknown; units?: unknown }
    return typeof units === 'string' && numberOf(distance) !== undefined
      ? { distance: numberOf(distance), units }
      : undefined
  },
  GPDataFile: fileOf,
  GPRasterDataLayer: fileOf,
  GPFeatureRecordSetLayer: featureSetOf,
  GPRecordSet: featureSetOf,
}

const words: Record<SingleType, string> = {
  GPString: 'text',
  GPBoolean: '"true" or "false"',
  GPDouble: 'a number',
  GPLong: 'a whole number',
  GPDate: 'a date',
  GPLinearUnit: 'a distance with its units',
  GPDataFile: 'a file with its address or item',
  GPRasterDataLayer: 'a raster with its address or item',
  GPFeatureRecordSetLayer: 'a set of features',
  GPRecordSet: 'a set of records',
}

function numberOf(given: unknown): number | undefined {
  const value = typeof given === 'string' && !given.trim() ? Number.NaN : Number(given)
  return typeof given === 'object' || !Number.isFinite(value) ? undefined : value
}

function fileOf(given: unknown): FileValue | undefined {
  const { url, itemID } = recordOf(given) as Record<string, unknown>
  if (typeof itemID === 'string' && itemID) return { itemID }
  return typeof url === 'string' && readURL(url) ? { url } : undefined
}

function featureSetOf(given: unknown): unknown {
  const set = recordOf(given) as { features?: unknown }
  const isWhole =
    Array.isArray(set.features) &&
    set.features.every((one) => one && typeof one === 'object' && typeof (one.geometry ?? {}) === 'object')
  return isWhole ? set : undefined
}

function recordOf(given: unknown): object {
  const value = typeof given === 'string' ? parse(given) : given
  return value && typeof value === 'object' ? value : {}
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
