import Evented from 'toolkit/Evented'
import type Handle from 'toolkit/Handle'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import type { ConfigElement } from './AppConfig'
import Message from './controls/Message'
import reopenPage, { collectPageState } from './reopenPage'
import tokenUtils from './tokenUtils'

let message: Message | undefined
let list: HTMLElement
const reported = new Set<string>()
const toolIds = new Set<string>()
/** Tools that the user has already tried again without reloading the page. */
const retriedIds = new Set<string>()
let areOnlyToolsMissing = true

/** Fires "retry" with the tools that the user wants to try again, for whatever opens them. */
export const missingTools = new Evented<{ retry: [toolIds: string[]] }>()

/**
 * Shows the user what is missing on the page, and offers to try again. Everything is in one message, because one cause
 * often affects many parts. If a part of a tool or group is missing, it is loaded when that opens again.
 */
export default function reportMissing(description: string, element?: ConfigElement): void {
  if (!message || message.destroyed) {
    reported.clear()
    toolIds.clear()
    areOnlyToolsMissing = true
    list = make('div', 'kesto-message-details')
    const retryButton = {
      label: loadingTexts.tryAgain,
      onClick: () => void tryAgain(),
    }
    const okButton = { label: kestoNls.common.ok }
    message = new Message({
      text: kestoNls.layoutManager.incomplete,
      // In the builder, reloading the page would discard changes.
      buttons: tokenUtils.isInConfigOrPreviewWindow() ? [okButton] : [retryButton, okButton],
    })
    message.contentContainerNode.append(list)
  }
  if (element) toolIds.add(element.widgets?.[0]?.id ?? element.id)
  if (!element || isAlwaysShown(element)) areOnlyToolsMissing = false
  if (reported.has(description)) return
  reported.add(description)
  list.append(make('div', '', { textContent: description }))
}

/** Whether an element appears without being opened by the user, so that only reloading the page loads it again. */
function isAlwaysShown({ isOnScreen, ...element }: ConfigElement): boolean {
  return !!isOnScreen && (!!element.widgets || !(element.inPanel || element.closeable))
}

async function tryAgain(): Promise<void> {
  message?.disableButton()
  if (!(await reloadFiles())) {
    message?.enableButton()
    message?.enabledButtons[0]?.focus()
    return
  }
  const ids = [...toolIds]
  if (areOnlyToolsMissing && !ids.some((id) => retriedIds.has(id))) {
    for (const id of ids) retriedIds.add(id)
    message?.close()
    missingTools.emit('retry', ids)
    return
  }
  const state = collectPageState()
  // If something isn't saved, the browser asks first, and the user may stay on this page.
  message?.enableButton()
  reopenPage({ ...state, toolIds: [...(state.toolIds ?? []), ...ids] })
}

/**
 * Reports missing style sheets. Some servers respond with a web page instead, which browsers treat as an empty sheet.
 */
export function watchSheets(): Handle {
  const reportMissingSheets = (entryList: PerformanceObserverEntryList) => {
    for (const { name, contentType } of entryList.getEntries() as (PerformanceEntry & {
      contentType?: string
    })[])
      if (contentType === 'text/html' && name.endsWith('.css')) reportMissing(name)
  }
  const observer = new PerformanceObserver(reportMissingSheets)
  observer.observe({ type: 'resource' })
  return { remove: () => observer.disconnect() }
}
