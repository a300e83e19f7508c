import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { FilterObject } from 'kesto/filter/FilterObject'

export interface PopupField {
  name: string
  alias?: string
  /** "link" and "image" treat the value as a URL. */
  specialType?: 'none' | 'link' | 'image'
}

/** A query that the application's author has set up. */
export interface QueryTaskConfig {
  name: string
  /** The URL of a layer, a table, or an image service. */
  url: string
  filter: FilterObject
  popup: {
    /** Contains placeholders for values, such as `${FIELD}`. */
    title: string
    fields: PopupField[]
  }
  resultsSymbol: SymbolJSON | null
  objectIdField: string
  /** Such as "NAME ASC". Empty if the service doesn't support both sorting and paging. */
  orderByFields?: string[]
}

/** A query as it is stored. Only the URL is required. */
export type StoredQuery = Pick<QueryTaskConfig, 'url'> &
  Partial<Omit<QueryTaskConfig, 'filter' | 'popup'>> & {
    filter?: Partial<FilterObject>
    popup?: Partial<QueryTaskConfig['popup']>
  }

export interface QueryConfig extends Record<string, unknown> {
  queries: StoredQuery[]
}

export function isValidConfig(config: Partial<QueryConfig> | undefined): config is QueryConfig {
  return !!config && Array.isArray(config.queries) && config.queries.every((task) => task?.url)
}
