/** Keeps the pictures of an author's text within its width. */
export default function fitPictures(text: HTMLElement): void {
  // What isn't shown has no width; its pictures keep the one they had.
  if (!text.clientWidth) return
  const { paddingLeft, paddingRight } = getComputedStyle(text)
  const width = text.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
  for (const picture of text.querySelectorAll('img')) picture.style.maxWidth = `${Math.max(0, width - 20)}px`
}
