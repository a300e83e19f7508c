import type Graphic from 'corvane/graphic'
import ServiceError from 'corvane/io/ServiceError'
import readPages, { type Reading } from 'corvane/layers/features/readPages'
import type Query from 'corvane/tasks/query'

interface Course extends Reading {
  /** That many more have come. */
  advance?(count: number): void
}

export interface Found {
  features: Graphic[]
  /** False where the service keeps some back that were wanted. */
  isWhole: boolean
}

/** The features that a query finds, also beyond what the service hands out at once; all, or the first of them. */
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
    // Some services refuse single fields, yet hand out all.
    const isRefused = error instanceof ServiceError && error.code === 400
    if (!isRefused || query.outFields?.includes('*') || features.length) throw error
    return readFeatures(url, { ...query, outFields: ['*'] }, course, most)
  }
  return { features, isWhole: pages.isWhole || features.length >= most }
}
