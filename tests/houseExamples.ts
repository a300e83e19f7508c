import { readFileSync } from 'node:fs'

/** The examples that README names; beside them lie the applications of whoever works with this one. */
export const houseExamples = [
  ...readFileSync(new URL('../README.md', import.meta.url), 'utf8').matchAll(/^\| `(\w+)` +\|.*Theme/gm),
].map(([, name]) => `configs/${name}.json`)
