import fieldNameMatcher from '../../rules/fields/fieldNameMatcher'
import convertValues from '../../rules/records/convertValues'
import type { RecordJson } from '../../rules/records/keys'
import readRecords, { type LayerInfo } from '../../rules/records/readRecords'
import renameFields from '../../rules/records/renameFields'
import type { Query, QueryResponse } from '../../rules/records/strategies'
import ServiceFault from '../ServiceFault'
import type ResponseReader from './ResponseReader'
import type { Parameters } from './ResponseReader'

/** How many requests run at the same time. */
const concurrency = 4

interface Description extends LayerInfo {
  fields?: { name: string; type: string }[] | null
}

/**
 * Reads all records of another server's layer, with the field names of its description. The result isn't complete if the
 * server holds some back, or if there are more than `maxFeatures`.
 */
export default async function readAll<Feature extends RecordJson>(
  reader: ResponseReader,
  url: string,
  query: Query,
  description: Description,
  maxFeatures: number,
): Promise<{ features: Feature[]; isComplete: boolean }> {
  const { fields } = description
  const rename = fieldNameMatcher((fields ?? []).map(({ name }) => name))
  const requestPage = async (parameters: Query) => {
    const response = await reader.json<QueryResponse>(`${url}/query`, parameters as Parameters)
    if (response.features === undefined && !parameters.returnIdsOnly && !parameters.returnCountOnly)
      throw new ServiceFault(400, 'Its server returned an unexpected response.')
    return renameFields(response, rename)
  }
  const pages = readRecords(requestPage, query, () => description, { concurrency })
  const features: Feature[] = []
  let page = await pages.next()
  for (; !page.done && features.length <= maxFeatures; page = await pages.next())
    for (const feature of convertValues(page.value.features ?? [], fields)) features.push(feature as Feature)
  return { features, isComplete: page.done === true && page.value }
}
