import type Graphic from 'corvane/graphic'
import fieldText, { formatFor, type ValueFormat } from 'corvane/layers/fieldText'
import { typedUrl } from 'toolkit/links'
import type texts from './nls/strings.json'
import type { QueryTaskConfig } from './QueryConfig'
import type { QueriedLayer, QueryResult } from './SingleTask'

export interface Row {
  label: string
  text: string
  /** The value as a URL, if it is safe to open. */
  url?: string
  isImage?: boolean
}

export interface RelatedGroup {
  heading: string
  /** Called only when the related records are shown, because a result may have hundreds of them. */
  readRecords(): Row[][]
}

/** What the list and the pop-up show of a result. */
export interface Description {
  title: string
  rows: Row[]
  related: RelatedGroup[]
}

type Formats = Record<string, ValueFormat | null>

/** Formats all numbers of a field the same way, because results are listed below each other. */
export function formatsOf(results: Graphic[], { fields = [] }: QueriedLayer): Formats {
  const valuesOf = (name: string) => results.map(({ attributes }) => attributes[name])
  return Object.fromEntries(fields.map((field) => [field.name, formatFor(valuesOf(field.name), field)]))
}

export default function describeResult(
  { attributes }: Graphic,
  { popup, objectIdField }: QueryTaskConfig,
  layer: QueriedLayer & { formats?: Formats },
  { relatedResults, relatedTableIds }: Omit<QueryResult, 'features'>,
  { noValue, attributesFromRelationship }: typeof texts,
): Description {
  const textOf = (name: string) => fieldText(attributes, name, layer, layer.formats?.[name])
  const title = popup.title.replace(/\$\{([^{}]+)\}/g, (_, name: string) => textOf(name))
  const rows = popup.fields.map(({ name, alias, specialType }): Row => {
    const row = { label: alias || name, text: textOf(name) }
    const value = attributes[name]
    const isUrl = specialType && specialType !== 'none' && typeof value === 'string'
    const url = isUrl && typedUrl(value)
    return url ? { ...row, url, isImage: specialType === 'image' } : row
  })
  const related = relatedTableIds.flatMap((id, index): RelatedGroup[] => {
    const found = relatedResults[index]?.[String(attributes[objectIdField])]?.features
    const relationship = layer.relationships.find((other) => other.id === id)
    if (!found?.length || !relationship) return []
    const { name, fields } = relationship
    const readRecords = () =>
      found.map((record) =>
        fields.map((field) => ({
          label: field.alias || field.name,
          text: fieldText(record.attributes, field.name, relationship),
        })),
      )
    return [{ heading: `${attributesFromRelationship}: ${name}`, readRecords }]
  })
  return { title: title.trim() || noValue, rows, related }
}
