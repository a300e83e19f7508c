import { readFileSync } from 'node:fs'

/** The examples that README names; beside them lie the applications of whoever works with this one. */
export const includedExamples = [
  ...readFileSync(new URL('../README.md', import.meta.url), 'utf8').matchAll(/^\| `(\w+)` +\|.*Theme/gm),
].map(([, name]) => `configs/${name}.json`)

const examples = includedExamples.map((name) =>
  readFileSync(new URL(`../app/${name}`, import.meta.url), 'utf8'),
)
/** Those that stand in no example. */
const others =
  'About Bookmark Measurement OverviewMap Splash Swipe TimeSlider samplewidgets/CustomWidgetTemplate'

/** Whether a file of the application came with it: somebody's own widget or theme may speak as it likes. */
export function isIncluded(path: string): boolean {
  const [, place, name] = /^(widgets|themes)\/((?:samplewidgets\/)?\w+)\//.exec(path) ?? []
  if (!name || others.split(' ').includes(name)) return true
  const named = place === 'themes' ? `"name": "${name}"` : `"widgets/${name}/Widget"`
  return examples.some((text) => text.includes(named))
}

/** Each has every text; one that somebody adds may begin with a few. */
export const includedLanguages =
  'ar cs da de el es et fi fr he it ja ko lt lv nb nl pl pt-br pt-pt ro ru sv th tr vi zh-cn zh-hk zh-tw'.split(
    ' ',
  )
