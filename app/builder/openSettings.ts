import type { WidgetElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { isEqual } from 'kesto/utils/values'
import { before } from 'toolkit/aspect'
import { listen } from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import PageKeeper from 'toolkit/PageKeeper'
import asWritten from './asWritten'
import type FramedApplication from './FramedApplication'
import { application as folder, tell } from './page'

/** A dialog may take time to load. By then, the user may want another one. */
export interface Wish {
  isWanted(): boolean
  onClosed(): void
}

/** Opens a tool's settings page in a dialog of the application, because it uses the application's controls. */
export default async function openSettings(
  application: FramedApplication,
  element: WidgetElement,
  { isWanted, onClosed }: Wish,
): Promise<void> {
  const [WidgetManager, Popup] = await Promise.all([
    application.module('kesto/WidgetManager'),
    application.module('kesto/controls/Popup'),
  ])
  const manager = WidgetManager.getInstance()
  // Settings pages modify what they get, even if the user cancels. Loading also stores the version of the settings.
  const edition = structuredClone(element)
  edition.config = await manager.tryLoadWidgetConfig(edition)
  const stored = structuredClone(edition.config)
  const page = await manager.loadWidgetSettingPage(edition)
  if (!isWanted()) {
    page.destroy()
    return
  }
  // The browser asks before it closes the page, because unconfirmed settings would be lost.
  const keeper = new PageKeeper()
  // Some settings are entered in separate dialogs.
  const entering = listen(application.window.document, 'input', () => keeper.keep())
  const { ok, cancel } = application.window.kestoNls.common
  const confirm = async () => {
    // `getConfig` can delete what this browser has stored for the widget, to replace it with the new settings.
    const kept = readStore()
    const edited = await (page as { getConfig(isFinal: boolean): unknown }).getConfig(true)
    if (edited === false) return
    askForOwn(kept, element)
    leave()
    const bases = [new URL(shared.getAmdFolderFromUri(element.uri!), folder).href, folder]
    const config = asWritten(edited, stored, bases)
    if (isEqual(config, stored)) return
    await application.changeElement(element, { version: edition.version, config } as WidgetElement)
  }
  const leave = () => {
    keeper.remove()
    dialog.close()
  }
  const dialog = new Popup({
    title: stripHTML(element.label),
    content: page,
    width: 840,
    height: 560,
    onClose: () => {
      // Users can press Escape by accident.
      if (keeper.keeps && !window.confirm('Your changes haven’t been saved. Close anyway?')) return false
      page.destroy()
      entering.remove()
      keeper.remove()
      // Once the dialog is gone, keyboard users continue where they opened it.
      queueMicrotask(onClosed)
      return true
    },
    buttons: [
      { label: ok, onClick: () => void confirm().catch(tell) },
      { label: cancel, classNames: ['kesto-btn-vacation'], onClick: leave },
    ],
  })
  page.on('allow-ok', (isComplete) => (isComplete ? dialog.enableButton(0) : dialog.disableButton(0)))
  // Our own pages show the settings by themselves. Others wait for this call.
  let isShown = false
  const shown = before(page, 'setConfig', () => {
    isShown = true
  })
  page.startup()
  shown.remove()
  if (!isShown) page.setConfig(edition.config ?? {})
}

/** Browsers that don't store anything throw an error even on reading. */
function readStore(): Record<string, string> {
  try {
    return { ...localStorage }
  } catch {
    return {}
  }
}

/** Asks before what the user has added to a tool is deleted, and restores it if the user declines. */
function askForOwn(kept: Record<string, string>, { label }: WidgetElement): void {
  const gone = Object.entries(kept).filter(([key]) => !(key in localStorage))
  const question = `Instead of these settings, this browser shows what you added to “${label}” yourself. Delete what you added?`
  if (gone.length && !confirm(question)) for (const [key, text] of gone) localStorage.setItem(key, text)
}
