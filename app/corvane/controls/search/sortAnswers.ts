import type { BySource, SearchAnswer, SourceIndex } from './types'

/** Sorts responses into results and errors by source. The results of each source keep their order. */
export default function sortAnswers<T>(
  answers: (T[] | Error | null | undefined)[],
  index: SourceIndex,
  value: string,
): SearchAnswer<T> {
  const results: BySource<T> = {}
  const errors: Record<number, Error> = {}
  let numResults = 0
  for (const [place, answer] of answers.entries()) {
    const source = index === 'all' ? place : index
    if (answer instanceof Error) errors[source] = answer
    else if (answer) {
      results[source] = answer
      numResults += answer.length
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
