import readPages from 'corvane/layers/features/readPages'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import type Query from 'corvane/tasks/query'
import type { ProgressMonitor } from './runExport'

/** Reads all records that match a query, with all fields unless the query specifies some. */
export default async function readAll(
  url: string,
  query: Partial<Query>,
  monitor: ProgressMonitor,
): Promise<FeatureSet> {
  let all: FeatureSet | undefined
  const pages = readPages(url, { where: '1=1', outFields: ['*'], ...query }, monitor)
  for await (const page of pages) {
    monitor.advance(page.features.length)
    if (all) for (const feature of page.features) all.features.push(feature)
    else all = page
  }
  if (!pages.isComplete) monitor.reportIncomplete()
  all!.exceededTransferLimit = !pages.isComplete
  return all!
}
