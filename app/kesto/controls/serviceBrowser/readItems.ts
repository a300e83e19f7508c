import { needsToken } from 'corvane/io/ServiceError'
import { withoutQuery } from 'corvane/urlUtils'
import type ServiceBrowserRule from '../../ServiceBrowserRule'
import type { ServiceBrowserItem } from '../../ServiceBrowserRule'

/** A service that tells nothing to who isn't signed in has no definition yet. */
type FoundItem = Omit<ServiceBrowserItem, 'definition'> & Partial<Pick<ServiceBrowserItem, 'definition'>>

/**
 * What a rule shows of some addresses, in their order; `onItem` gets each as soon as it is there. One that can't be
 * read is left out and named on the console. Where nothing else is there, it is the failure of all.
 */
export default async function readItems(
  rule: ServiceBrowserRule,
  urls: string[],
  onItem?: (item: FoundItem) => void,
): Promise<FoundItem[]> {
  const failures: unknown[] = []
  const items = await Promise.all(
    urls.map(async (url) => {
      try {
        const item = await rule.getItem(url).catch((error) => securedService(rule, url, error))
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

/** Whoever opens or chooses it will be asked to sign in. */
function securedService(rule: ServiceBrowserRule, url: string, failure: unknown): FoundItem {
  if (!isRefused(failure) || !rule.isUrlEndWithServiceType(url)) throw failure
  return { ...rule.readNames(url), url }
}

/** Whether somebody who signs in would get an answer. */
export function isRefused(failure: unknown): boolean {
  return needsToken(reasonOf(failure))
}

export function logFailure(url: string, failure: unknown): void {
  console.warn(`${withoutQuery(url)} can't be read.`, reasonOf(failure))
}

/** What went wrong itself, without what a rule wraps it in. */
export function reasonOf(failure: unknown): unknown {
  return (failure as { error?: unknown } | undefined)?.error ?? failure
}
