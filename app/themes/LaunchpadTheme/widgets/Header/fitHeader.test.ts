import { expect, it } from 'vitest'
import fitHeader from './fitHeader'

const texts = { logo: 50, title: 200, subtitle: 150, search: 300, links: 36 }

it.each([
  [{ ...texts, title: 0, subtitle: 0, links: 10 }, 1280, 380, 65, ['title', 'subtitle']],
  [texts, 1022, 756, 420, ['title', 'subtitle']],
  [texts, 1021, 606, 270, ['title']],
  [texts, 871, 396, 60, []],
])('fits parts with the widths %j into a window of %i pixels', (widths, window, width, search, shows) => {
  expect(fitHeader(widths, window)).toEqual({ width, searchOffset: search, visibleTexts: shows })
})
