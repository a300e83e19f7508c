import { createRequire } from 'node:module'
import { GlobalFonts } from '@napi-rs/canvas'

const { resolve } = createRequire(import.meta.url)

/** The maps' own typeface, so that they look the same on every machine; each cut has a name of its own. */
const cuts = {
  '': '400Regular',
  Italic: '400Regular_Italic',
  Bold: '600SemiBold',
  BoldItalic: '600SemiBold_Italic',
}

for (const [name, cut] of Object.entries(cuts)) {
  GlobalFonts.registerFromPath(
    resolve(`@expo-google-fonts/source-sans-3/${cut}/SourceSans3_${cut}.ttf`),
    `Map Sans ${name}`.trim(),
  )
}

export interface Font {
  size: number
  bold?: boolean
  italic?: boolean
  /** Taken where the machine has it. */
  family?: string
}

export function fontText({ size, bold, italic, family }: Font): string {
  if (family && isThere(family)) {
    return `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${size}px "${family.replace(/["\\]/g, '')}"`
  }
  const cut = `Map Sans ${bold ? 'Bold' : ''}${italic ? 'Italic' : ''}`.trim()
  return `${size}px "${cut}", "Noto Sans", sans-serif`
}

const asked = new Map<string, boolean>()

/** Asking takes a while, and every text asks. */
function isThere(family: string): boolean {
  let there = asked.get(family)
  if (there === undefined) {
    there = GlobalFonts.has(family)
    if (asked.size < 1000) asked.set(family, there)
  }
  return there
}
