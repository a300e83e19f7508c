import dateIn, { areDates, orderIn } from '../../rules/time/dateIn'
import type { FileLayer } from './FileLayer'

/**
 * Makes dates of a column's texts where all of them are such: for files of which nobody says what they hold. Where only
 * some have an hour, no way of writing them fits all, and they stay as they are.
 */
export default function findDates({ fields, features }: FileLayer) {
  for (const field of fields) {
    const { name } = field
    const texts = features.flatMap(({ attributes }) => attributes[name] ?? []).map(String)
    if (field.type !== 'corvaneFieldTypeString' || !areDates(texts)) continue
    const order = orderIn(texts)
    const dates = new Map(texts.map((text) => [text, dateIn(text, order)!]))
    if (new Set([...dates.values()].map((date) => date.includes('T'))).size > 1) continue
    field.type = 'corvaneFieldTypeDate'
    delete field.length
    for (const { attributes } of features)
      if (attributes[name] !== null) attributes[name] = dates.get(String(attributes[name]))!
  }
}
