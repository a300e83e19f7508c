import type Handle from './Handle'

type Texts = Record<string, string>
type Change<T> = { [K in keyof T]?: (text: T[K]) => string }

/** The texts as they were, and what was done to them since, in order. */
const changed = new WeakMap<object, { original: Texts; changes: Change<Texts>[] }>()

/** Changes texts that others read, too, until the handle is removed. Changes of others stay, whoever goes first. */
export default function changeTexts<T extends { [K in keyof T]: string }>(
  texts: T,
  change: Change<T>,
): Handle {
  let entry = changed.get(texts)
  if (!entry) changed.set(texts, (entry = { original: { ...texts }, changes: [] }))
  const { original, changes } = entry
  const own = change as Change<Texts>
  const write = () => {
    for (const name of Object.keys(change))
      (texts as Texts)[name] = changes.reduce((text, made) => made[name]?.(text) ?? text, original[name]!)
  }
  changes.push(own)
  write()
  return {
    remove() {
      const index = changes.indexOf(own)
      if (index < 0) return
      changes.splice(index, 1)
      write()
      // Whoever writes other texts from now on finds them kept.
      if (!changes.length) changed.delete(texts)
    },
  }
}
