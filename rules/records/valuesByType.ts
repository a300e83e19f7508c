import kindOf from '../fields/fieldKinds'
import readMoment from '../time/readMoment'
import type { RecordJson } from './keys'

interface Typed {
  name: string
  type?: string
}

/**
 * Converts text to numbers and dates in fields of these types, because some services write all values as text. Correct
 * features are returned as they are.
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

/** Services write "NaN" if there is no value. Other text stays text, and so do numbers with too many digits. */
function numberIn(text: string): number | string | null {
  if (text === 'NaN') return null
  const number = Number(text)
  const isExact =
    Number.isFinite(number) && (Math.abs(number) <= Number.MAX_SAFE_INTEGER || /[.e]/i.test(text))
  return isExact ? number : text
}

function dateIn(text: string): number | string {
  // `readMoment` ignores the milliseconds of dates around 1970, because they have few digits.
  return [readMoment(text), Number(text)].find((moment) => !Number.isNaN(moment)) ?? text
}
