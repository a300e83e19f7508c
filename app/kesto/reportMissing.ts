import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import type { ConfigElement } from './AppConfig'
import Message from './controls/Message'
import reopenPage, { stateOfPage } from './reopenPage'
import tokenUtils from './tokenUtils'

let message: Message | undefined
let list: HTMLElement
const told = new Set<string>()
const toolIds = new Set<string>()
/** For these alone it was tried once. */
const tried = new Set<string>()
let isToolsAlone = true

/** Who opens tools hears here which ones somebody wants to try again. */
export const missingTools = new Evented<{ again: [toolIds: string[]] }>()

/**
 * Tells the user what the page misses: all of it in one message, since one cause often takes many parts away, and
 * trying again may bring them. What is missing of a tool or group comes with it when that opens again.
 */
export default function reportMissing(what: string, element?: ConfigElement): void {
  if (!message || message.destroyed) {
    told.clear()
    toolIds.clear()
    isToolsAlone = true
    list = make('div', 'kesto-message-details')
    const again = {
      label: loadingTexts.tryAgain,
      onClick: () => void tryAgain(),
    }
    const ok = { label: kestoNls.common.ok }
    message = new Message({
      text: kestoNls.layoutManager.incomplete,
      // In the builder that would take back what was changed.
      buttons: tokenUtils.isInConfigOrPreviewWindow() ? [ok] : [again, ok],
    })
    message.contentContainerNode.append(list)
  }
  if (element) toolIds.add(element.widgets?.[0]?.id ?? element.id)
  if (!element || standsByItself(element)) isToolsAlone = false
  if (told.has(what)) return
  told.add(what)
  list.append(make('div', '', { textContent: what }))
}

/** Nobody can open it: it comes with the page alone. */
function standsByItself({ isOnScreen, ...element }: ConfigElement): boolean {
  return !!isOnScreen && (!!element.widgets || !(element.inPanel || element.closeable))
}

async function tryAgain(): Promise<void> {
  message?.disableButton()
  if (!(await renewFiles())) {
    message?.enableButton()
    message?.enabledButtons[0]?.focus()
    return
  }
  const wanted = [...toolIds]
  if (isToolsAlone && !wanted.some((id) => tried.has(id))) {
    for (const id of wanted) tried.add(id)
    message?.close()
    missingTools.emit('again', wanted)
    return
  }
  const state = stateOfPage()
  reopenPage({ ...state, toolIds: [...(state.toolIds ?? []), ...wanted] })
}

/** Some servers answer with a page for whatever they miss, and a browser takes that for an empty style sheet. */
export function watchSheets(): Handle {
  const tellPages = (list: PerformanceObserverEntryList) => {
    for (const { name, contentType } of list.getEntries() as (PerformanceEntry & { contentType?: string })[])
      if (contentType === 'text/html' && name.endsWith('.css')) reportMissing(name)
  }
  const observer = new PerformanceObserver(tellPages)
  observer.observe({ type: 'resource' })
  return { remove: () => observer.disconnect() }
}
