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
/** Tools that the user has already tried again without reloading the page. */
const tried = new Set<string>()
let isToolsAlone = true

/** Fires "again" with the tools that the user wants to try again, for whatever opens them. */
export const missingTools = new Evented<{ again: [toolIds: string[]] }>()

/**
 * Shows the user what is missing on the page, and offers to try again. Everything is in one message, because one cause
 * often affects many parts. If a part of a tool or group is missing, it is loaded when that opens again.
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
      // In the builder, reloading the page would discard changes.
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

/** Whether an element appears without being opened by the user, so that only reloading the page loads it again. */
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

/**
 * Reports missing style sheets. Some servers respond with a web page instead, which browsers treat as an empty sheet.
 */
export function watchSheets(): Handle {
  const tellPages = (list: PerformanceObserverEntryList) => {
    for (const { name, contentType } of list.getEntries() as (PerformanceEntry & { contentType?: string })[])
      if (contentType === 'text/html' && name.endsWith('.css')) reportMissing(name)
  }
  const observer = new PerformanceObserver(tellPages)
  observer.observe({ type: 'resource' })
  return { remove: () => observer.disconnect() }
}
