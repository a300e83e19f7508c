import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import type { AppConfig } from './AppConfig'
import { place } from './placing'

/** The header is made with the map. Until then its place has its colour and the title; nothing without a header. */
export default function showTitleBar({
  title = '',
  subtitle = '',
  widgetOnScreen,
}: AppConfig): HTMLElement | undefined {
  const header = widgetOnScreen?.widgets?.find(
    ({ uri, visible }) => /\/Header(Controller)?\/Widget$/.test(uri ?? '') && visible !== false,
  )
  // A header of its own width, such as a phone's button, has no room for the title yet.
  if (!header?.position || header.position.width) return undefined
  const bar = make('header', 'kesto-title-bar kesto-main-background')
  const heading = make('h1', 'kesto-ellipsis')
  showMarkup(heading, title)
  const words = make('p', 'kesto-ellipsis')
  showMarkup(words, subtitle)
  bar.append(heading, words)
  place(bar, header.position)
  return bar
}
