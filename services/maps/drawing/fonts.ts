import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { GlobalFonts } from '@napi-rs/canvas'

const { resolve } = createRequire(import.meta.url)

/** The maps' own typeface, so that they look the same on every machine. Each style is registered under its own name. */
const styles = {
  '': '400Regular',
  Italic: '400Regular_Italic',
  Bold: '600SemiBold',
  BoldItalic: '600SemiBold_Italic',
}

for (const [name, style] of Object.entries(styles))
  register(`Map Sans ${name}`, '@expo-google-fonts/source-sans-3', `${style}/SourceSans3_${style}.ttf`)

/** Fonts for scripts that the typeface above lacks, regular and bold. The server may have no fonts installed. */
const fallbackFonts: Record<string, [packageName: string, plain: string, bold: string]> = {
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

for (const [script, [packageName, plain, bold]] of Object.entries(fallbackFonts)) {
  register(`Map ${script}`, packageName, plain)
  register(`Map ${script} Bold`, packageName, bold)
}

/** Registers a font. The path of its file is relative to the main script of its package. */
function register(name: string, packageName: string, file: string) {
  GlobalFonts.registerFromPath(join(dirname(resolve(packageName)), file), name.trim())
}

const fallbacksFor = (suffix: string) =>
  Object.keys(fallbackFonts).map((script) => `"Map ${script}${suffix}"`)
const [fallbacks, boldFallbacks] = ['', ' Bold'].map((suffix) =>
  [...fallbacksFor(suffix), 'sans-serif'].join(', '),
)

export interface Font {
  size: number
  bold?: boolean
  italic?: boolean
  /** Used if it is installed. */
  family?: string
}

export function fontText({ size, bold, italic, family }: Font): string {
  const families = bold ? boldFallbacks : fallbacks
  if (family && isInstalled(family)) {
    const style = `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}`
    return `${style}${size}px "${family.replace(/["\\]/g, '')}", ${families}`
  }
  const mapFamily = `Map Sans ${bold ? 'Bold' : ''}${italic ? 'Italic' : ''}`.trim()
  return `${size}px "${mapFamily}", ${families}`
}

const installedFonts = new Map<string, boolean>()

/** The result is cached, because checking takes a while, and every label does it. */
function isInstalled(family: string): boolean {
  let found = installedFonts.get(family)
  if (found === undefined) {
    found = GlobalFonts.has(family)
    if (installedFonts.size < 1000) installedFonts.set(family, found)
  }
  return found
}
