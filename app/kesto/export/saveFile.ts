import make from 'toolkit/make'

/** Offers a file for download. */
export default function saveFile(name: string, parts: BlobPart[], type: string): void {
  const address = URL.createObjectURL(new Blob(parts, { type }))
  const link = make('a', '', { href: address, download: name, hidden: true })
  document.body.append(link)
  link.click()
  link.remove()
  // The browser may first ask the user where to save the file.
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}
