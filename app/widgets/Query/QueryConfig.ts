import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { FilterObject } from 'kesto/filter/FilterObject'

export interface PopupField {
  name: string
  alias?: string
  /** "link" and "image" take the value for an address. */
  specialType?: 'none' | 'link' | 'image'
}

/** A question that the author of the application prepared. */
export interface QueryTaskConfig {
  name: string
  /** A layer or table of a service, or an image service. */
  url: string
  filter: FilterObject
  popup: {
    /** With `${FIELD}` in the place of values. */
    title: string
    fields: PopupField[]
  }
  resultsSymbol: SymbolJSON | null
  objectIdField: string
  /** Such as "NAME ASC"; empty where the service can't both order and page. */
  orderByFields?: string[]
}

/** What a configuration has to say of a query, and what it may. */
export type StoredQuery = Pick<QueryTaskConfig, 'url'> &
  Partial<Omit<QueryTaskConfig, 'filter' | 'popup'>> & {
    filter?: Partial<FilterObject>
    popup?: Partial<QueryTaskConfig['popup']>
  }

export interface QueryConfig extends Record<string, unknown> {
  queries: StoredQuery[]
}

export function isSound(config: Partial<QueryConfig> | undefined): config is QueryConfig {
  return !!config && Array.isArray(config.queries) && config.queries.every((task) => task?.url)
}
