/** Catches the files that the page offers for download during a test. */
export default function catchDownloads(): { name: string; text: Promise<string> }[] {
  const files: { name: string; text: Promise<string> }[] = []
  document.addEventListener('click', (event) => {
    const link = event.target
    if (!(link instanceof HTMLAnchorElement) || !link.download) return
    event.preventDefault()
    files.push({ name: link.download, text: read(link.href) })
  })
  return files
}

/** Keeps the byte order mark, if there is one. */
async function read(url: string): Promise<string> {
  const content = await (await fetch(url)).arrayBuffer()
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(content)
}
