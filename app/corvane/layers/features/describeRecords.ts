import readDescription from '../../readDescription'
import type { RequestOptions } from '../../request'
import { withoutQuery } from '../../urlUtils'
import type { LayerDefinitionJSON } from './description'

type Described<T extends object> = T & Required<Pick<LayerDefinitionJSON, 'fields'>>

/** Reads the description of a layer or table with records. Throws if the response lists no fields. */
export default async function describeRecords<T extends object = LayerDefinitionJSON>(
  url: string,
  options?: Pick<RequestOptions, 'signal'>,
): Promise<Described<T>> {
  const description = await readDescription<Described<T> | null>(url, options)
  if (!Array.isArray(description?.fields)) throw new Error(`${withoutQuery(url)} isn't a layer.`)
  return description
}
