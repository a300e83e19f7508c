import type Handle from './Handle'

type Texts = Record<string, string>
type Change<T> = { [K in keyof T]?: (text: T[K]) => string }

/** The original texts, and the changes that apply to them, in order. */
const changed = new WeakMap<object, { original: Texts; changes: Change<Texts>[] }>()

/** Changes shared texts until the handle is removed. Changes by others are kept, in whatever order they are removed. */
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
      // The next change starts from the texts as they are then, even if they were replaced.
      if (!changes.length) changed.delete(texts)
    },
  }
}
