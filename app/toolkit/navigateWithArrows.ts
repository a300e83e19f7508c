import type Handle from './Handle'
import { handles, listen } from './Handle'

/** How many entries each key moves the focus by. */
type Steps = Record<string, number>

export const horizontalArrows = (): Steps =>
  document.documentElement.dir === 'rtl' ? { ArrowLeft: 1, ArrowRight: -1 } : { ArrowRight: 1, ArrowLeft: -1 }
export const verticalArrows = (): Steps => ({ ArrowDown: 1, ArrowUp: -1 })

/** Arrow keys move the focus between the buttons of an element. Tab only stops at the one that had the focus last. */
export default function navigateWithArrows(
  list: HTMLElement,
  selector: string,
  getSteps: () => Steps,
): Handle {
  const findVisibleNodes = () =>
    [...list.querySelectorAll<HTMLElement>(selector)].filter((node) => node.offsetParent)
  return handles(
    listen(list, 'focusin', ({ target }) => {
      const nodes = findVisibleNodes()
      if (nodes.includes(target as HTMLElement))
        for (const node of nodes) node.tabIndex = node === target ? 0 : -1
    }),
    listen(list, 'keydown', (event) => {
      const nodes = findVisibleNodes()
      const from = nodes.indexOf(event.target as HTMLElement)
      const step = getSteps()[event.key]
      const to = { Home: 0, End: nodes.length - 1 }[event.key] ?? (step ? from + step : undefined)
      if (from < 0 || to === undefined) return
      event.preventDefault()
      event.stopPropagation()
      nodes.at(to % nodes.length)?.focus()
    }),
  )
}
