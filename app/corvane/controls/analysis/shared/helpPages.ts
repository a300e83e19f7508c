import appUrl from 'toolkit/appUrl'
import findTranslation from 'toolkit/findTranslation'
import { locale } from 'toolkit/i18n'
import settings from '../settings'

/** Relative to the start page. */
const folder = 'corvane/controls/analysis/help'

/** The languages that the help pages are translated into. */
export const helpLanguages =
  'ar cs da de el es et fi fr he it ja ko lt lv nl no pl pt-br pt-pt ro ru sv th tr vi zh-cn zh-hk zh-tw'

export type HelpMap = Record<string, Record<string, string>>

/** The page's language as used in folders and URLs, such as "pt-BR". Null if it isn't in the list. */
export function findLanguage(languages: string): string | null {
  const language = findTranslation(locale.current, languages.split(' '))
  return language?.replace(/-.*/, (region) => region.toUpperCase()) ?? null
}

/** The URL of a file in the folder of help pages. */
export function getHelpUrl(file: string, language?: string | null): string {
  return appUrl([folder, language, file].filter(Boolean).join('/'))
}

/** The URL of a page in the online documentation. */
export function getDocumentationUrl(path: string, language: string, analysisServer?: string | null): string {
  const { production, development, acceptance } = settings.documentation
  const { [0]: stage } = /dev/.exec(analysisServer ?? '') ?? /qa/.exec(analysisServer ?? '') ?? []
  const site = stage === 'dev' ? development : stage === 'qa' ? acceptance : production
  return `${site}/${language}/orlune-online/use-maps/${path}`
}

/** The pixels that a topic needs. */
export function getTopicSize(topic: string): { w: number; h: number } {
  if (/Category|Tool/.test(topic)) return { w: 400, h: 320 }
  return { w: 400, h: topic.includes('toolDescription') ? 520 : 200 }
}

/**
 * Shows a topic in a frame, in the colors of the page around it. If the topic isn't translated, it is shown in English.
 */
export async function showTopic(
  frame: HTMLIFrameElement,
  file: string,
  language: string | null,
  anchor: string,
) {
  frame.addEventListener('load', () => {
    const page = frame.contentDocument?.documentElement
    const { color, colorScheme } = getComputedStyle(frame)
    if (page) Object.assign(page.style, { color, colorScheme })
  })
  const url = getHelpUrl(`${file}.html`, language)
  const check = () => fetch(url, { method: 'HEAD', signal: AbortSignal.timeout(3000) })
  const isTranslated = !language || (await check().catch(() => null))?.ok
  frame.src = `${isTranslated ? url : getHelpUrl(`${file}.html`)}#${anchor}`
}
