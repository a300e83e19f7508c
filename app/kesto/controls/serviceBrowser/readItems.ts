import { withoutQuery } from 'corvane/urlUtils'
import type ServiceBrowserRule from '../../ServiceBrowserRule'
import type { ServiceBrowserItem } from '../../ServiceBrowserRule'

/**
 * What a rule shows of some addresses, in their order; `onItem` gets each as soon as it is there. One that can't be
 * read is left out and named on the console. Where nothing else is there, it is the failure of all.
 */
export default async function readItems(
  rule: ServiceBrowserRule,
  urls: string[],
  onItem?: (item: ServiceBrowserItem) => void,
): Promise<ServiceBrowserItem[]> {
  const failures: unknown[] = []
  const items = await Promise.all(
    urls.map(async (url) => {
      try {
        const item = await rule.getItem(url)
        if (item) onItem?.(item)
        return item
      } catch (error) {
        failures.push(error)
        logFailure(url, error)
        return null
      }
    }),
  )
  const found = items.filter((item) => !!item)
  if (failures.length && !found.length) throw failures[0]
  return found
}

export function logFailure(url: string, failure: unknown): void {
  console.warn(`${withoutQuery(url)} can't be read.`, reasonOf(failure))
}

/** What went wrong itself, without what a rule wraps it in. */
export function reasonOf(failure: unknown): unknown {
  return (failure as { error?: unknown } | undefined)?.error ?? failure
}
