import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import helpPages from '../build/helpPages'

/** Builds the help pages from texts by locale, and returns them by their paths in the help folder. */
function build(texts: Record<string, object>): Record<string, string> {
  const app = `${mkdtempSync(join(tmpdir(), 'help-'))}/`
  onTestFinished(() => rmSync(app, { recursive: true }))
  for (const [locale, bundle] of Object.entries(texts)) {
    mkdirSync(`${app}corvane/nls/${locale}`, { recursive: true })
    writeFileSync(`${app}corvane/nls/${locale}/analysisHelp.json`, JSON.stringify(bundle))
  }
  const pages: Record<string, string> = {}
  const emitFile = ({ fileName, source }: { fileName: string; source: string }) => {
    pages[fileName.replace('corvane/controls/analysis/help/', '')] = source
  }
  const { generateBundle } = helpPages(app) as unknown as { generateBundle(this: object): void }
  generateBundle.call({ emitFile })
  return pages
}

test('each language has its help pages, in English where a text is missing', () => {
  const pages = build({
    '.': {
      common: {
        units: { title: 'Units', text: 'Miles & more' },
        name: { title: 'Name', text: 'Of the result' },
      },
      Measure: {
        toolDescription: { title: 'Measure', text: 'Measures.\nIn steps < 1.' },
        units: { text: 'Feet' },
        name: {},
      },
    },
    ar: {
      common: { units: { title: 'وحدات', text: 'أميال' } },
      Measure: { toolDescription: { title: 'قياس' } },
    },
    nb: {},
    'pt-br': {},
  })
  expect(Object.keys(pages).sort()).toEqual([
    'Measure.html',
    'ar/Measure.html',
    'no/Measure.html',
    'pt-BR/Measure.html',
  ])
  const textsOf = (page: string) => pages[page]!.match(/(?<=>)[^<>\n]+/g)
  const description = ['Measures.', 'In steps &lt; 1.']
  expect(textsOf('Measure.html')).toEqual([
    ...['Measure', 'Measure', ...description, 'Units', 'Feet', 'Name', 'Of the result'],
  ])
  expect(textsOf('ar/Measure.html')).toEqual([
    ...['قياس', 'قياس', ...description, 'وحدات', 'Feet', 'Name', 'Of the result'],
  ])
  expect(pages['ar/Measure.html']).toContain('<html lang="ar" dir="rtl">')
})
