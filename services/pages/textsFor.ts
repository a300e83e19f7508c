import type { FastifyRequest } from 'fastify'
import languageOf from '../languageOf'
import html, { type Markup } from './html'
import allTexts from './nls/texts.json'

export interface Texts extends Record<keyof typeof allTexts.en, string> {
  /** The language code, as browsers send it. */
  language: string
}

export const english = allTexts.en

/** The texts of the portal's pages, in the visitor's language. */
export default function textsFor(request: FastifyRequest): Texts {
  const language = languageOf(request, Object.keys(allTexts)) as keyof typeof allTexts
  return { ...allTexts[language], language }
}

/** Inserts a value at the placeholder of a text. */
export function fill(text: string, value: Markup | string): Markup {
  const [before, after] = text.split(/\$\{\w+\}/)
  return after == null ? html`${before}` : html`${before}${value}${after}`
}
