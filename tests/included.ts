import { readFileSync } from 'node:fs'

/** The examples that the README lists. Developers may have added their own applications to the folder. */
export const includedExamples = [
  ...readFileSync(new URL('../README.md', import.meta.url), 'utf8').matchAll(/^\| `(\w+)` +\|.*Theme/gm),
].map(([, name]) => `configs/${name}.json`)

const examples = includedExamples.map((name) =>
  readFileSync(new URL(`../app/${name}`, import.meta.url), 'utf8'),
)
/** Widgets that are in none of the examples. */
const otherWidgets =
  'About Bookmark Measurement OverviewMap Splash Swipe TimeSlider samplewidgets/CustomWidgetTemplate'

/** Whether a file comes with the application. Widgets and themes that developers have added can have any texts. */
export function isIncluded(path: string): boolean {
  const [, folder, name] = /^(widgets|themes)\/((?:samplewidgets\/)?\w+)\//.exec(path) ?? []
  if (!name || otherWidgets.split(' ').includes(name)) return true
  const mention = folder === 'themes' ? `"name": "${name}"` : `"widgets/${name}/Widget"`
  return examples.some((text) => text.includes(mention))
}

/** These languages have all texts. One that a developer adds may begin with a few. The list can be empty. */
export const includedLanguages =
  'ar cs da de el es et fi fr he it ja ko lt lv nb nl pl pt-br pt-pt ro ru sv th tr vi zh-cn zh-hk zh-tw'
    .split(' ')
    .filter(Boolean)
