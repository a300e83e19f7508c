import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { GlobalFonts } from '@napi-rs/canvas'

const { resolve } = createRequire(import.meta.url)

/** The maps' own typeface, so that they look the same on every machine. Each style is registered under its own name. */
const cuts = {
  '': '400Regular',
  Italic: '400Regular_Italic',
  Bold: '600SemiBold',
  BoldItalic: '600SemiBold_Italic',
}

for (const [name, cut] of Object.entries(cuts))
  register(`Map Sans ${name}`, '@expo-google-fonts/source-sans-3', `${cut}/SourceSans3_${cut}.ttf`)

/** Fonts for letters that the typeface above lacks, regular and bold. The server may have no fonts installed. */
const others: Record<string, [folder: string, plain: string, bold: string]> = {
  Hebrew: [
    '@embedpdf/fonts-hebrew',
    '../fonts/NotoSansHebrew-Regular.ttf',
    '../fonts/NotoSansHebrew-Bold.ttf',
  ],
  Arabic: [
    '@expo-google-fonts/noto-sans-arabic',
    '400Regular/NotoSansArabic_400Regular.ttf',
    '600SemiBold/NotoSansArabic_600SemiBold.ttf',
  ],
  Thai: [
    '@expo-google-fonts/noto-sans-thai',
    '400Regular/NotoSansThai_400Regular.ttf',
    '600SemiBold/NotoSansThai_600SemiBold.ttf',
  ],
  // Includes Japanese.
  Chinese: ['@embedpdf/fonts-sc', '../fonts/NotoSansHans-Regular.otf', '../fonts/NotoSansHans-Bold.otf'],
  Korean: ['@embedpdf/fonts-kr', '../fonts/NotoSansKR-Regular.otf', '../fonts/NotoSansKR-Bold.otf'],
  Emoji: [
    '@expo-google-fonts/noto-emoji',
    '400Regular/NotoEmoji_400Regular.ttf',
    '600SemiBold/NotoEmoji_600SemiBold.ttf',
  ],
}

for (const [letters, [folder, plain, bold]] of Object.entries(others)) {
  register(`Map ${letters}`, folder, plain)
  register(`Map ${letters} Bold`, folder, bold)
}

/** Registers a font. The path of its file is relative to the main script of its package. */
function register(name: string, folder: string, file: string) {
  GlobalFonts.registerFromPath(join(dirname(resolve(folder)), file), name.trim())
}

const listOf = (cut: string) => Object.keys(others).map((letters) => `"Map ${letters}${cut}"`)
const [otherLetters, otherBoldLetters] = ['', ' Bold'].map((cut) => [...listOf(cut), 'sans-serif'].join(', '))

export interface Font {
  size: number
  bold?: boolean
  italic?: boolean
  /** Used if it is installed. */
  family?: string
}

export function fontText({ size, bold, italic, family }: Font): string {
  const letters = bold ? otherBoldLetters : otherLetters
  if (family && isThere(family)) {
    const style = `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}`
    return `${style}${size}px "${family.replace(/["\\]/g, '')}", ${letters}`
  }
  const cut = `Map Sans ${bold ? 'Bold' : ''}${italic ? 'Italic' : ''}`.trim()
  return `${size}px "${cut}", ${letters}`
}

const asked = new Map<string, boolean>()

/** The result is cached, because checking takes a while, and every label does it. */
function isThere(family: string): boolean {
  let there = asked.get(family)
  if (there === undefined) {
    there = GlobalFonts.has(family)
    if (asked.size < 1000) asked.set(family, there)
  }
  return there
}
