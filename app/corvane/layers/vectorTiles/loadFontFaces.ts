import { resolveUrl } from './readStyle'

/** Font files by the name of the font, as a style document lists them. */
export type FontFaces = Record<string, string | { url: string; 'unicode-range'?: string[] }[]>

const loadedFaces = new Set<string>()

/** Registers a style's fonts, which only load if a text needs them. Returns a function that maps font names to them. */
export default function loadFontFaces(
  faces: FontFaces = {},
  styleUrl: string,
): (stack: string[]) => string[] {
  for (const [name, files] of Object.entries(faces)) {
    for (const file of typeof files === 'string' ? [{ url: files }] : files) {
      const fileUrl = resolveUrl(file.url, styleUrl)
      if (loadedFaces.has(name + fileUrl)) continue
      loadedFaces.add(name + fileUrl)
      const range = 'unicode-range' in file ? file['unicode-range']?.join() : undefined
      document.fonts.add(
        new FontFace(familyOf(name), `url(${JSON.stringify(fileUrl)})`, range ? { unicodeRange: range } : {}),
      )
    }
  }
  return (stack) => stack.map((name) => (Object.hasOwn(faces, name) ? familyOf(name) : name))
}

/** Without "Face", a name that ends in "Bold" or "Italic" would be read as a style of the font family. */
function familyOf(name: string): string {
  return `${name.replace(/\W/g, '')}Face`
}
