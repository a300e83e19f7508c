import type Handle from './Handle'

// biome-ignore lint/suspicious/noExplicitAny: each topic has arguments of its own
type Subscriber = (...args: any[]) => void

const topics = new Map<string, Set<Subscriber>>()

/**
 * The page's event bus: synchronous, in the order of subscription, with positional arguments. A failing
 * subscriber is named on the console and the others are served.
 */
const topic = {
  publish(name: string, ...args: unknown[]): void {
    const subscribers = topics.get(name)
    if (!subscribers) return
    for (const subscriber of [...subscribers]) {
      if (!subscribers.has(subscriber)) continue
      try {
        subscriber(...args)
      } catch (error) {
        console.error(`A subscriber of "${name}" failed.`, error)
      }
    }
  },

  subscribe(name: string, subscriber: Subscriber): Handle {
    let subscribers = topics.get(name)
    if (!subscribers) topics.set(name, (subscribers = new Set()))
    const own: Subscriber = (...args) => subscriber(...args)
    subscribers.add(own)
    return { remove: () => subscribers.delete(own) }
  },
}

export default topic
