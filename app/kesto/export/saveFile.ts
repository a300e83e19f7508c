import make from 'toolkit/make'

/** Offers a file for download. */
export default function saveFile(name: string, parts: BlobPart[], type: string): void {
  const url = URL.createObjectURL(new Blob(parts, { type }))
  const link = make('a', '', { href: url, download: name, hidden: true })
  document.body.append(link)
  link.click()
  link.remove()
  // The browser may first ask the user where to save the file.
  setTimeout(() => URL.revokeObjectURL(url), 60_000)
}
