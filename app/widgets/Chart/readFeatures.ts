import type Graphic from 'corvane/graphic'
import ServiceError from 'corvane/io/ServiceError'
import readPages, { type Reading } from 'corvane/layers/features/readPages'
import type Query from 'corvane/tasks/query'

interface Course extends Reading {
  /** Called with the number of features that have just arrived. */
  advance?(count: number): void
}

export interface Found {
  features: Graphic[]
  /** False if the service has more of the requested features than it returned. */
  isWhole: boolean
}

/** Reads the features that match a query, even if the service returns few at a time. Stops after `most` features. */
export default async function readFeatures(
  url: string,
  query: Partial<Query>,
  course: Course,
  most = Number.POSITIVE_INFINITY,
): Promise<Found> {
  const features: Graphic[] = []
  const pages = readPages(url, query, course)
  try {
    for await (const page of pages) {
      for (const feature of page.features) features.push(feature)
      course.advance?.(page.features.length)
      if (features.length >= most) break
    }
  } catch (error) {
    // Some services refuse requests for single fields, but return all fields.
    const isRefused = error instanceof ServiceError && error.code === 400
    if (!isRefused || query.outFields?.includes('*') || features.length) throw error
    return readFeatures(url, { ...query, outFields: ['*'] }, course, most)
  }
  return { features, isWhole: pages.isWhole || features.length >= most }
}
