import type Handle from './Handle'

type Texts = Record<string, string>
type Change<T> = { [K in keyof T]?: (text: T[K]) => string }

/** The original texts, and the changes that apply to them, in order. */
const changedTexts = new WeakMap<object, { original: Texts; changes: Change<Texts>[] }>()

/** Changes shared texts until the handle is removed. Changes by others are kept, in whatever order they are removed. */
export default function changeTexts<T extends { [K in keyof T]: string }>(
  texts: T,
  change: Change<T>,
): Handle {
  let entry = changedTexts.get(texts)
  if (!entry) changedTexts.set(texts, (entry = { original: { ...texts }, changes: [] }))
  const { original, changes } = entry
  const typedChange = change as Change<Texts>
  const applyChanges = () => {
    for (const name of Object.keys(change))
      (texts as Texts)[name] = changes.reduce(
        (text, nextChange) => nextChange[name]?.(text) ?? text,
        original[name]!,
      )
  }
  changes.push(typedChange)
  applyChanges()
  return {
    remove() {
      const index = changes.indexOf(typedChange)
      if (index < 0) return
      changes.splice(index, 1)
      applyChanges()
      // The next change starts from the texts as they are then, even if they were replaced.
      if (!changes.length) changedTexts.delete(texts)
    },
  }
}
