import { within } from './readStyle'

/** The files of typefaces by their names, as a style document lists them. */
export type Faces = Record<string, string | { url: string; 'unicode-range'?: string[] }[]>

const known = new Set<string>()

/** Makes a style's typefaces known to the page, which reads those that texts need; gives the names for texts. */
export default function loadFaces(faces: Faces = {}, styleUrl: string): (stack: string[]) => string[] {
  for (const [name, files] of Object.entries(faces)) {
    for (const file of typeof files === 'string' ? [{ url: files }] : files) {
      const address = within(file.url, styleUrl)
      if (known.has(name + address)) continue
      known.add(name + address)
      const range = 'unicode-range' in file ? file['unicode-range']?.join() : undefined
      document.fonts.add(
        new FontFace(familyOf(name), `url(${JSON.stringify(address)})`, range ? { unicodeRange: range } : {}),
      )
    }
  }
  return (stack) => stack.map((name) => (Object.hasOwn(faces, name) ? familyOf(name) : name))
}

/** "Bold" or "Italic" at its end would be taken for a cut of the family, which is the file itself. */
function familyOf(name: string): string {
  return `${name.replace(/\W/g, '')}Face`
}
