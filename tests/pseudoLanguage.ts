import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'

const app = fileURLToPath(new URL('../app/', import.meta.url))

/** The English message bundles, by their paths. */
export const bundles = readdirSync(app, { recursive: true, encoding: 'utf8' })
  .map((path) => path.replaceAll('\\', '/'))
  .filter((path) => /(^|\/)nls\/[^/]+\.json$/.test(path))
  .sort()

/** Reads a JSON file of the application, or returns an empty record if there is none. */
export function readRecord(path: string): Record<string, unknown> {
  return existsSync(app + path) ? JSON.parse(readFileSync(app + path, 'utf8')) : {}
}

/** Collects all texts in a record. */
export function collectTexts(value: unknown, texts: Set<string>): void {
  if (typeof value === 'string') {
    texts.add(oneLine(value))
    for (const part of splitText(value.replace(/<[^>]*>/g, ';'))) texts.add(part)
  } else if (value && typeof value === 'object') {
    for (const [key, inner] of Object.entries(value)) {
      texts.add(key)
      collectTexts(inner, texts)
    }
  }
}

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
/** Names of layers, places, and categories are often joined to one text. */
const splitText = (text: string) =>
  text.split(/[;|•:(),\n]| - /).map((part) => oneLine(part).replace(/^[\d.]+ /, ''))

/** A test language with all English texts in brackets. */
export function createPseudoTexts(): string {
  const texts = bundles.map((path) => [path, addBrackets(readRecord(path))])
  const names = bundles.map((path) => [
    path.replace('nls/strings.json', ''),
    addBrackets(readRecord(path)['_widgetLabel'] ?? ''),
  ])
  return JSON.stringify({ texts: Object.fromEntries(texts), names: Object.fromEntries(names) })
}

function addBrackets(text: unknown): unknown {
  if (typeof text !== 'string')
    return Object.fromEntries(Object.entries(text as object).map(([key, value]) => [key, addBrackets(value)]))
  return text.replace(/(<\/?\w+(?:\s+[\w-]+="[^"]*")*>)|((?:(?!<\/?\w+[\s>]).)+)/gs, (part, tag) =>
    tag ? tag.replace(/(title|alt)="([^"]*)"/g, '$1="⟦$2⟧"') : part.trim() && `⟦${part}⟧`,
  )
}

/** Finds texts on the page, including those for screen readers, that have no brackets and don't come from the data. */
export async function findUntranslated(page: Page, data: Set<string>): Promise<string[]> {
  const texts = await page.evaluate(() => {
    const found = new Set<string>()
    const names = ['title', 'aria-label', 'aria-description', 'aria-valuetext', 'placeholder', 'alt']
    for (const element of document.querySelectorAll('body :not(script, style)')) {
      if (!element.checkVisibility({ visibilityProperty: true })) continue
      for (const name of names) found.add(element.getAttribute(name) ?? '')
      for (const node of element.childNodes) if (node instanceof Text) found.add(node.data)
    }
    return [...found]
  })
  const isWord = (text: string) => /\p{L}{2}/u.test(text.replace(/\d [AP]M\b/g, ''))
  // The units that browsers add to numbers are English here.
  return texts
    .map((text) => oneLine(removeBracketed(text).replace(/\d miles?\b/, '')))
    .filter((text) => !data.has(text) && splitText(text).some((part) => isWord(part) && !data.has(part)))
}

/** Texts in brackets can contain others. */
function removeBracketed(text: string): string {
  const rest = text.replace(/⟦[^⟦⟧]*⟧/g, ' ')
  return rest === text ? text : removeBracketed(rest)
}
