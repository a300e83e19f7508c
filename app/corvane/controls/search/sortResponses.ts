import type { BySource, SearchResponse, SourceIndex } from './types'

/** Sorts responses into results and errors by source. The results of each source keep their order. */
export default function sortResponses<T>(
  responses: (T[] | Error | null | undefined)[],
  index: SourceIndex,
  value: string,
): SearchResponse<T> {
  const results: BySource<T> = {}
  const errors: Record<number, Error> = {}
  let numResults = 0
  for (const [i, response] of responses.entries()) {
    const sourceIndex = index === 'all' ? i : index
    if (response instanceof Error) errors[sourceIndex] = response
    else if (response) {
      results[sourceIndex] = response
      numResults += response.length
    }
  }
  const numErrors = Object.keys(errors).length
  return {
    activeSourceIndex: index,
    value,
    numResults,
    numErrors,
    errors: numErrors ? errors : null,
    results: numResults ? results : null,
  }
}
