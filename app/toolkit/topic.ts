import type Handle from './Handle'
import type Mover from './Mover'

/** Each topic's arguments. Modules that publish a topic add it here by declaration merging. */
export interface Topics {
  '/dnd/move/start': [mover: Mover]
}

type Subscriber = (...args: unknown[]) => void

const topics = new Map<string, Set<Subscriber>>()

/**
 * The page's event bus: synchronous, in the order of subscription, with positional arguments. If a subscriber fails,
 * this is logged, and the others are still called.
 */
const topic = {
  publish<K extends keyof Topics>(name: K, ...args: Topics[K]): void {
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

  subscribe<K extends keyof Topics>(name: K, subscriber: (...args: Topics[K]) => void): Handle {
    let subscribers = topics.get(name)
    if (!subscribers) topics.set(name, (subscribers = new Set()))
    const wrapper: Subscriber = (...args) => subscriber(...(args as Topics[K]))
    subscribers.add(wrapper)
    return { remove: () => subscribers.delete(wrapper) }
  },
}

export default topic
