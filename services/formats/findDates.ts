import dateIn, { areDates, orderIn } from '../../rules/time/dateIn'
import type { FileLayer } from './FileLayer'

/**
 * Converts columns to dates if all of their texts are dates, for files that don't specify types. If only some have a
 * time, no single format fits all of them, and they stay text.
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
