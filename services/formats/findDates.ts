import dateIn, { areDates, orderIn } from '../../rules/time/dateIn'
import type { FileLayer } from './FileLayer'

/** Makes dates of a column's texts where all of them are such: for files of which nobody says what they hold. */
export default function findDates({ fields, features }: FileLayer) {
  for (const field of fields) {
    const { name } = field
    const texts = features.flatMap(({ attributes }) => attributes[name] ?? []).map(String)
    if (field.type !== 'corvaneFieldTypeString' || !areDates(texts)) continue
    field.type = 'corvaneFieldTypeDate'
    delete field.length
    const order = orderIn(texts)
    for (const { attributes } of features)
      if (attributes[name] !== null) attributes[name] = dateIn(String(attributes[name]), order)!
  }
}
