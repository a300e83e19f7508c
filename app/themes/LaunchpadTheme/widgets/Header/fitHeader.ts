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
  search: number
  shows: ('title' | 'subtitle')[]
}

/** Pixels before the header, and pixels to keep free after it. */
const start = 15
const free = 250

/** In a narrow window, the subtitle is hidden first, then the title. */
export default function fitHeader(widths: HeaderWidths, window: number): HeaderFit {
  const { logo, title, subtitle, search, links } = widths
  const whole = logo + title + subtitle + 20 + search + links
  if (start + whole + free < window) {
    const gap = title + subtitle ? 20 : 15
    return { width: whole, search: logo + title + subtitle + gap, shows: ['title', 'subtitle'] }
  }
  if (start + whole - subtitle + free < window)
    return { width: whole - subtitle, search: logo + title + 20, shows: ['title'] }
  return { width: logo + 10 + search + links, search: logo + 10, shows: [] }
}
