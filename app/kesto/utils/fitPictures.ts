/** Keeps the pictures of an author's text within its width. */
export default function fitPictures(text: HTMLElement): void {
  const width = text.clientWidth
  // What isn't shown has no width; its pictures keep the one they had.
  if (!width) return
  for (const picture of text.querySelectorAll('img')) picture.style.maxWidth = `${Math.max(0, width - 20)}px`
}
