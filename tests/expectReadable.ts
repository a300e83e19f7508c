import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { Frame, Page } from 'playwright-core'
import { expect } from 'vitest'

const checker = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/**
 * Checks that everyone can read and use the page. For another style of the same page, checking the colors is enough.
 */
export default async function expectReadable(
  page: Page | Frame,
  context: string,
  onlyColors: boolean,
): Promise<void> {
  await page.waitForFunction(
    'document.getAnimations().every(({ effect }) => effect.getTiming().iterations === Infinity)',
  )
  const runOnly = onlyColors ? ['color-contrast'] : ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa']
  // If `page` is a frame, the page around it stays unpainted.
  const setPainted = (isPainted: boolean) =>
    page.evaluate(`for (const sheet of document.adoptedStyleSheets) sheet.disabled = ${isPainted}`)
  await setPainted(true)
  // Load the checker only once, because it is long.
  if (!(await page.evaluate('"axe" in globalThis'))) await page.evaluate(checker)
  const violations =
    await page.evaluate(`axe.run({ runOnly: ${JSON.stringify(runOnly)}, resultTypes: ['violations'], selectors: false })
    .then(({ violations }) => violations.flatMap(({ id, nodes }) => nodes.map(({ html, any }) => [id, html.slice(0, 150), any[0]?.message])))`)
  await setPainted(false)
  expect.soft(violations, context).toEqual([])
}
