import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import type { AppConfig } from './AppConfig'
import { positionElement } from './positioning'

/**
 * Shows a bar with the title where the header will be, because the header is only created with the map. Returns
 * undefined if there is no header.
 */
export default function showTitleBar({
  title = '',
  subtitle = '',
  widgetOnScreen,
}: AppConfig): HTMLElement | undefined {
  const header = widgetOnScreen?.widgets?.find(
    ({ uri, visible }) => /\/Header(Controller)?\/Widget$/.test(uri ?? '') && visible !== false,
  )
  // A header with its own width, such as a button on phones, has no room for the title yet.
  if (!header?.position || header.position.width) return undefined
  const bar = make('header', 'kesto-title-bar kesto-main-background')
  const heading = make('h1', 'kesto-ellipsis')
  showMarkup(heading, title)
  const paragraph = make('p', 'kesto-ellipsis')
  showMarkup(paragraph, subtitle)
  bar.append(heading, paragraph)
  positionElement(bar, header.position)
  return bar
}
