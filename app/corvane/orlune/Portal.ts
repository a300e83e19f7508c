/** A result that can be used as a list before it is there. */
export interface PortalList<T> extends PromiseLike<unknown> {
  total: Promise<number> | number
  forEach(...args: Parameters<T[]['forEach']>): PortalList<undefined>
  filter(...args: Parameters<T[]['filter']>): PortalList<T>
  map<R>(callback: (value: T, index: number, list: T[]) => R): PortalList<R>
  some(...args: Parameters<T[]['some']>): PromiseLike<boolean>
  every(...args: Parameters<T[]['every']>): PromiseLike<boolean>
}

const operations = ['forEach', 'filter', 'map', 'some', 'every'] as const

type Answer<T> = T[] | { results?: T[]; total?: number }

/**
 * Lets the answer of a query be counted and gone through before it has come. What is given keeps the members that
 * it has; nothing stays nothing.
 */
export function PortalResult<T>(answer: PromiseLike<Answer<T>> | Answer<T>): PortalList<T>
export function PortalResult(answer: null | undefined): null | undefined
export function PortalResult(answer: unknown): unknown {
  if (answer == null || typeof answer !== 'object') return answer
  const isPending = 'then' in answer && typeof answer.then === 'function'
  const value = Promise.resolve(answer as Answer<unknown>)
  // The promise itself stays as it is; others may hold it, too.
  const result = (isPending ? delegateOf(value) : answer) as Record<string, unknown>
  if (result['total'] == null) {
    const total = value.then((come) => (come as { total?: number })?.total ?? listIn(come).length)
    // Who waits for the list hears of a failure there.
    total.catch(() => undefined)
    result['total'] = total
  }
  for (const name of operations) {
    result[name] ??= (...args: unknown[]) =>
      PortalResult(
        value.then((come) => (listIn(come)[name] as (...args: unknown[]) => never)(...args)) as never,
      )
  }
  return result
}

function delegateOf(value: Promise<unknown>): object {
  return {
    // biome-ignore lint/suspicious/noThenProperty: it stands for the promise
    then: value.then.bind(value),
    catch: value.catch.bind(value),
    finally: value.finally.bind(value),
  }
}

function listIn(value: Answer<unknown> | null | undefined): unknown[] {
  if (Array.isArray(value)) return value
  return value?.results ?? []
}

export default { PortalResult }
