/** Widths in pixels, or 0 for parts that don't exist. */
export interface HeaderWidths {
  logo: number
  title: number
  subtitle: number
  search: number
  links: number
}

export interface HeaderFit {
  width: number
  /** The distance of the search box from the start of the header. */
  searchOffset: number
  visibleTexts: ('title' | 'subtitle')[]
}

/** Pixels before the header, and pixels to keep free after it. */
const margin = 15
const minFreeWidth = 250

/** In a narrow window, the subtitle is hidden first, then the title. */
export default function fitHeader(widths: HeaderWidths, windowWidth: number): HeaderFit {
  const { logo, title, subtitle, search, links } = widths
  const fullWidth = logo + title + subtitle + 20 + search + links
  if (margin + fullWidth + minFreeWidth < windowWidth) {
    const gap = title + subtitle ? 20 : 15
    return {
      width: fullWidth,
      searchOffset: logo + title + subtitle + gap,
      visibleTexts: ['title', 'subtitle'],
    }
  }
  if (margin + fullWidth - subtitle + minFreeWidth < windowWidth)
    return { width: fullWidth - subtitle, searchOffset: logo + title + 20, visibleTexts: ['title'] }
  return { width: logo + 10 + search + links, searchOffset: logo + 10, visibleTexts: [] }
}
