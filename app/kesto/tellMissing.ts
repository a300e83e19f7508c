import type Handle from 'toolkit/Handle'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import Message from './controls/Message'
import reopenPage, { stateOfPage } from './reopenPage'
import tokenUtils from './tokenUtils'

let message: Message | undefined
let list: HTMLElement
const told = new Set<string>()
const toolIds = new Set<string>()

/**
 * Tells the user what the page misses: all of it in one message, since one cause often takes many parts away, and
 * loading the page again may bring them. The tool of that id opens then.
 */
export default function tellMissing(what: string, toolId?: string): void {
  if (!message || message.destroyed) {
    told.clear()
    toolIds.clear()
    list = make('div', 'kesto-message-details')
    const again = {
      label: loadingTexts.tryAgain,
      onClick: () => {
        message?.disableButton()
        const state = stateOfPage()
        reopenPage({ ...state, toolIds: [...(state.toolIds ?? []), ...toolIds] }, loadAgain)
      },
    }
    const ok = { label: kestoNls.common.ok }
    message = new Message({
      text: kestoNls.layoutManager.incomplete,
      // In the builder that would take back what was changed.
      buttons: tokenUtils.isInConfigOrPreviewWindow() ? [ok] : [again, ok],
    })
    message.contentContainerNode.append(list)
  }
  if (toolId) toolIds.add(toolId)
  if (told.has(what)) return
  told.add(what)
  list.append(make('div', '', { textContent: what }))
}

/** Some servers answer with a page for whatever they miss, and a browser takes that for an empty style sheet. */
export function watchSheets(): Handle {
  const tellPages = (list: PerformanceObserverEntryList) => {
    for (const { name, contentType } of list.getEntries() as (PerformanceEntry & { contentType?: string })[])
      if (contentType === 'text/html' && name.endsWith('.css')) tellMissing(name)
  }
  const observer = new PerformanceObserver(tellPages)
  observer.observe({ type: 'resource' })
  return { remove: () => observer.disconnect() }
}
