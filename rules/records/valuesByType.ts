import kindOf from '../fields/fieldKinds'
import readMoment from '../time/readMoment'
import type { RecordJson } from './keys'

interface Typed {
  name: string
  type?: string
}

/**
 * The features of an answer, with numbers and dates where their fields hold such: some services write values as texts.
 * What is sound is handed on as it is.
 */
export default function valuesByType<Feature extends RecordJson>(
  features: Feature[],
  fields?: Typed[] | null,
): Feature[] {
  const readers = (fields ?? []).flatMap(({ name, type }) => {
    const read = readerFor(type)
    const isText = read && features.some(({ attributes }) => typeof attributes?.[name] === 'string')
    return isText ? [{ name, read }] : []
  })
  if (!readers.length) return features
  return features.map((feature) => {
    const attributes: RecordJson['attributes'] = { ...feature.attributes }
    for (const { name, read } of readers) {
      const value = attributes[name]
      if (typeof value === 'string') attributes[name] = value.trim() ? read(value) : null
    }
    return { ...feature, attributes }
  })
}

function readerFor(type?: string): ((text: string) => unknown) | undefined {
  const kind = kindOf(type)
  if (kind === 'date') return dateIn
  return kind === 'number' || type?.endsWith('OID') ? numberIn : undefined
}

/** "NaN" is how services write no value; another text, or more digits than a number holds, stays a text. */
function numberIn(text: string): number | string | null {
  if (text === 'NaN') return null
  const number = Number(text)
  const isExact =
    Number.isFinite(number) && (Math.abs(number) <= Number.MAX_SAFE_INTEGER || /[.e]/i.test(text))
  return isExact ? number : text
}

function dateIn(text: string): number | string {
  // Around 1970, milliseconds have few digits.
  return [readMoment(text), Number(text)].find((moment) => !Number.isNaN(moment)) ?? text
}
