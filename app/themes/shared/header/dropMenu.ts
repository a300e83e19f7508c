import goByKeys, { alongColumn } from 'kesto/utils/goByKeys'
import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'

/** The frame of a drop menu; it asks to be closed by Escape, by the tab key and by a click elsewhere. */
export default function makeDropMenu(
  label: string,
  opener: HTMLElement,
  close: () => void,
): { node: HTMLElement; handle: Handle } {
  const node = make('div', 'kesto-drop-menu kesto-main-background', {
    role: 'menu',
    title: label,
    ariaLabel: label,
  })
  const handle = handles(
    goByKeys(node, '.menu-item', alongColumn),
    listen(node, 'keydown', (event) => {
      if (event.key !== 'Escape' && event.key !== 'Tab') return
      event.stopPropagation()
      if (event.key === 'Escape') event.preventDefault()
      opener.focus()
      close()
    }),
    listen(
      document,
      'pointerdown',
      ({ target }) => {
        // The icon itself closes the menu by its click.
        if (!node.contains(target as Node) && !(target as Element).closest?.('.icon-node')) close()
      },
      { capture: true },
    ),
  )
  return { node, handle }
}
