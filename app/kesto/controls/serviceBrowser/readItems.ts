import { needsToken } from 'corvane/io/ServiceError'
import { withoutQuery } from 'corvane/urlUtils'
import type ServiceBrowserRule from '../../ServiceBrowserRule'
import type { ServiceBrowserItem } from '../../ServiceBrowserRule'

/** A service that requires signing in has no definition yet. */
type FoundItem = Omit<ServiceBrowserItem, 'definition'> & Partial<Pick<ServiceBrowserItem, 'definition'>>

/**
 * Reads the items at some URLs, and returns them in the same order. `onItem` gets each one as soon as it has loaded.
 * Items that can't be read are logged and left out. If there are no others, this throws the first error.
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
        const item = await rule.getItem(url).catch((error) => createSecuredItem(rule, url, error))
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

/** The user will be asked to sign in when opening or selecting it. */
function createSecuredItem(rule: ServiceBrowserRule, url: string, failure: unknown): FoundItem {
  if (!needsSignIn(failure) || !rule.isUrlEndWithServiceType(url)) throw failure
  return { ...rule.readNames(url), url }
}

/** Whether the request could succeed after signing in. */
export function needsSignIn(failure: unknown): boolean {
  return needsToken(getOriginalError(failure))
}

export function logFailure(url: string, failure: unknown): void {
  console.warn(`${withoutQuery(url)} can't be read.`, getOriginalError(failure))
}

/** The original error, which a rule may have wrapped. */
export function getOriginalError(failure: unknown): unknown {
  return (failure as { error?: unknown } | undefined)?.error ?? failure
}
