import type Graphic from 'corvane/graphic'
import ServiceError from 'corvane/io/ServiceError'
import readPages, { type ReadOptions } from 'corvane/layers/features/readPages'
import type Query from 'corvane/tasks/query'

interface FeatureReadOptions extends ReadOptions {
  /** Called with the number of features that have just arrived. */
  advance?(count: number): void
}

export interface FeatureResult {
  features: Graphic[]
  /** False if the service has more of the requested features than it returned. */
  isComplete: boolean
}

/**
 * Reads the features that match a query, even if the service returns few at a time. Stops after `maxCount` features.
 */
export default async function readFeatures(
  url: string,
  query: Partial<Query>,
  options: FeatureReadOptions,
  maxCount = Number.POSITIVE_INFINITY,
): Promise<FeatureResult> {
  const features: Graphic[] = []
  const pages = readPages(url, query, options)
  try {
    for await (const page of pages) {
      for (const feature of page.features) features.push(feature)
      options.advance?.(page.features.length)
      if (features.length >= maxCount) break
    }
  } catch (error) {
    // Some services refuse requests for single fields, but return all fields.
    const isRefused = error instanceof ServiceError && error.code === 400
    if (!isRefused || query.outFields?.includes('*') || features.length) throw error
    return readFeatures(url, { ...query, outFields: ['*'] }, options, maxCount)
  }
  return { features, isComplete: pages.isComplete || features.length >= maxCount }
}
