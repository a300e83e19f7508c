/** Keeps the images in an author's text within its width. */
export default function fitImages(text: HTMLElement): void {
  // Hidden text has no width, so its images stay as they are.
  if (!text.clientWidth) return
  const { paddingLeft, paddingRight } = getComputedStyle(text)
  const width = text.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
  for (const image of text.querySelectorAll('img')) image.style.maxWidth = `${Math.max(0, width - 20)}px`
}
