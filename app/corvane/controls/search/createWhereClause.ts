import { readNumber } from 'toolkit/numbers'
import type { CodedValue } from '../../layers/Domain'
import type FeatureLayer from '../../layers/FeatureLayer'
import kindOf from '../../layers/fieldKinds'
import nameInClause from '../../layers/nameInClause'
import textLiteral, { isHostedService, likeClause } from '../../layers/textLiteral'

type DescribedLayer = Pick<FeatureLayer, 'url' | 'getField' | 'getDomain'>

/**
 * The condition for records with a text in any of the fields, or null if no field can contain it. The condition only
 * contains the typed text as a number or a quoted string.
 */
export default function createWhereClause(
  text: string,
  layer: DescribedLayer,
  fields: string[],
  isExact = false,
): string | null {
  if (!text) return null
  return fields.flatMap((field) => createConditions(text, layer, field, isExact)).join(' or ') || null
}

function createConditions(text: string, layer: DescribedLayer, name: string, isExact: boolean): string[] {
  const { url } = layer
  const field = nameInClause(name)
  const domain = layer.getDomain(name)
  if (domain?.type === 'codedValue')
    return findCodes(text, domain.codedValues ?? [], isExact).map(
      (code) => `${field} = ${typeof code === 'number' ? code : textLiteral(code, url)}`,
    )
  const type = layer.getField(name)?.type ?? ''
  const kind = kindOf(type)
  if (kind === 'string')
    return [isExact ? `${field} = ${textLiteral(text, url)}` : likeClause(field, text, url)]
  if (kind === 'date') return createDayCondition(text, field, isHostedService(url ?? ''))
  if (kind === 'data') return []
  // Some services reject the whole query if a value isn't a valid ID.
  if (/(GlobalID|GUID)$/.test(type)) return isGuid(text) ? [`${field} = ${textLiteral(text, url)}`] : []
  const [leadingNumber = ''] = /^\s*[-+]?[\p{Nd}.,٫٬]+/u.exec(text) ?? []
  const number = [text, leadingNumber].map((part) => readNumber(part)).find(Number.isFinite)
  return number === undefined ? [] : [`${field} = ${number}`]
}

/** The codes whose names match the text. */
function findCodes(text: string, codedValues: CodedValue[], isExact: boolean): CodedValue['code'][] {
  const lowerCaseText = text.toLowerCase()
  return codedValues
    .filter(({ name }) => (isExact ? name === text : name.toLowerCase().includes(lowerCaseText)))
    .map(({ code }) => code)
}

/** The condition for a whole day in the user's time zone, if the text is a date such as "2026-05-03". */
function createDayCondition(text: string, field: string, isHosted: boolean): string[] {
  const [, year, month, day] = /^(\d{4})-(\d\d?)-(\d\d?)$/.exec(text.trim())?.map(Number) ?? []
  if (!year || !month || !day) return []
  const toLiteral = (date: Date) =>
    `${isHosted ? '' : 'timestamp '}'${date.toISOString().slice(0, 19).replace('T', ' ')}'`
  const [start, end] = [new Date(year, month - 1, day), new Date(year, month - 1, day + 1)]
  return [`(${field} >= ${toLiteral(start)} AND ${field} < ${toLiteral(end)})`]
}

function isGuid(text: string): boolean {
  return /^(\{[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\}|[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12})$/i.test(
    text.trim(),
  )
}
