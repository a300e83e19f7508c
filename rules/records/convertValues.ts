import kindOf from '../fields/fieldKinds'
import readMoment from '../time/readMoment'
import type { RecordJson } from './keys'

interface TypedField {
  name: string
  type?: string
}

/**
 * Converts text in numeric fields to numbers, and in date fields to dates, because some services write all values as
 * text. Correct features are returned as they are.
 */
export default function convertValues<Feature extends RecordJson>(
  features: Feature[],
  fields?: TypedField[] | null,
): Feature[] {
  const converters = (fields ?? []).flatMap(({ name, type }) => {
    const convert = converterFor(type)
    const isText = convert && features.some(({ attributes }) => typeof attributes?.[name] === 'string')
    return isText ? [{ name, convert }] : []
  })
  if (!converters.length) return features
  return features.map((feature) => {
    const attributes: RecordJson['attributes'] = { ...feature.attributes }
    for (const { name, convert } of converters) {
      const value = attributes[name]
      if (typeof value === 'string') attributes[name] = value.trim() ? convert(value) : null
    }
    return { ...feature, attributes }
  })
}

function converterFor(type?: string): ((text: string) => unknown) | undefined {
  const kind = kindOf(type)
  if (kind === 'date') return parseTimestamp
  return kind === 'number' || type?.endsWith('OID') ? parseExactNumber : undefined
}

/** Services write "NaN" if there is no value. Other text stays text, and so do numbers with too many digits. */
function parseExactNumber(text: string): number | string | null {
  if (text === 'NaN') return null
  const number = Number(text)
  const isExact =
    Number.isFinite(number) && (Math.abs(number) <= Number.MAX_SAFE_INTEGER || /[.e]/i.test(text))
  return isExact ? number : text
}

function parseTimestamp(text: string): number | string {
  // `readMoment` ignores the milliseconds of dates around 1970, because they have few digits.
  return [readMoment(text), Number(text)].find((moment) => !Number.isNaN(moment)) ?? text
}
