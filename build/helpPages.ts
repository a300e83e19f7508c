import { existsSync, readdirSync, readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

const folder = 'corvane/controls/analysis/help'

/** Topics by tool. Titles and texts that a tool's topic doesn't have itself are under `common`. */
type Bundle = Record<string, Record<string, { title?: string; text?: string }>>

/** Writes the help pages of the analysis tools from their texts, in English and in every language that has them. */
export default function helpPages(app: string): Plugin {
  return {
    name: 'help-pages',
    configureServer({ middlewares }) {
      middlewares.use(`/${folder}`, ({ url = '' }, response, next) => {
        const page = createPages(app).get(url.slice(1).replace(/\?.*/, ''))
        if (!page) return next()
        response.setHeader('Content-Type', 'text/html; charset=utf-8')
        response.end(page)
      })
    },
    generateBundle() {
      for (const [file, source] of createPages(app))
        this.emitFile({ type: 'asset', fileName: `${folder}/${file}`, source })
    },
  }
}

/** The pages by their path in the help folder. */
function createPages(app: string): Map<string, string> {
  const textsFolder = `${app}corvane/nls`
  const read = (path: string): Bundle => JSON.parse(readFileSync(`${textsFolder}/${path}`, 'utf8'))
  const english = read('analysisHelp.json')
  const tools = Object.keys(english).filter((name) => name !== 'common')
  const locales = readdirSync(textsFolder).filter((name) =>
    existsSync(`${textsFolder}/${name}/analysisHelp.json`),
  )
  return new Map([
    ...tools.map((tool) => [`${tool}.html`, createPage(tool, english, 'en')] as const),
    ...locales.flatMap((locale) => {
      const translated = read(`${locale}/analysisHelp.json`)
      return tools.map(
        (tool) =>
          [`${folderOf(locale)}/${tool}.html`, createPage(tool, english, locale, translated)] as const,
      )
    }),
  ])
}

/** The folder for a language, such as "pt-BR", spelled as in the links to the help. */
function folderOf(locale: string): string {
  return locale === 'nb' ? 'no' : locale.replace(/-.*/, (region) => region.toUpperCase())
}

function createPage(tool: string, english: Bundle, locale: string, translated?: Bundle): string {
  const find = (topic: string, part: 'title' | 'text') => {
    const source = english[tool]![topic]![part] ? tool : 'common'
    return escapeMarkup(translated?.[source]?.[topic]?.[part] || english[source]![topic]![part]!)
  }
  const sections = Object.keys(english[tool]!).map((topic, index) => {
    const heading = index ? 'h2' : 'h1'
    const paragraphs = find(topic, 'text').split('\n')
    return `
<section id="${topic}">
  <${heading} id="${topic}-OnlineOnly"><span id="${topic}-PortalOnly">${find(topic, 'title')}</span></${heading}>
${paragraphs.map((text) => `  <p>${text}</p>\n`).join('')}</section>
`
  })
  return `<!doctype html>
<html lang="${locale}" dir="${/^(ar|he)$/.test(locale) ? 'rtl' : 'ltr'}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${find('toolDescription', 'title')}</title>
<link rel="stylesheet" href="${translated ? '../' : ''}help.css">
${sections.join('')}</html>
`
}

function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}
