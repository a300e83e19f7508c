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

/** Who opens a dialog may have to wait, and want another one by then. */
export interface Wish {
  isWanted(): boolean
  onClosed(): void
}

/** A tool's settings page stands in a dialog of the application, whose controls it is made of. */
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
  // Pages change what they are given, also when the user cancels. Loading notes the version of the settings.
  const edition = structuredClone(element)
  edition.config = await manager.tryLoadWidgetConfig(edition)
  const stored = structuredClone(edition.config)
  const page = await manager.loadWidgetSettingPage(edition)
  if (!isWanted()) {
    page.destroy()
    return
  }
  // Until they are confirmed, new settings are only there.
  const keeper = new PageKeeper()
  // Some of them are entered in dialogs of their own.
  const entering = listen(application.window.document, 'input', () => keeper.keep())
  const { ok, cancel } = application.window.kestoNls.common
  const confirm = async () => {
    // What this browser kept of a widget gives way to the new settings.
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
      // The escape key is easily pressed once too often.
      if (keeper.keeps && !window.confirm('Your changes haven’t been saved. Close anyway?')) return false
      page.destroy()
      entering.remove()
      keeper.remove()
      // Once the dialog is gone, who works with the keyboard goes on where it was opened.
      queueMicrotask(onClosed)
      return true
    },
    buttons: [
      { label: ok, onClick: () => void confirm().catch(tell) },
      { label: cancel, classNames: ['kesto-btn-vacation'], onClick: leave },
    ],
  })
  page.on('allow-ok', (isComplete) => (isComplete ? dialog.enableButton(0) : dialog.disableButton(0)))
  // Pages of ours show by themselves what is set; others wait for it.
  let isShown = false
  const shown = before(page, 'setConfig', () => {
    isShown = true
  })
  page.startup()
  shown.remove()
  if (!isShown) page.setConfig(edition.config ?? {})
}

/** Browsers that keep nothing refuse even to be asked. */
function readStore(): Record<string, string> {
  try {
    return { ...localStorage }
  } catch {
    return {}
  }
}

/** What somebody added to a tool is theirs, and comes back unless they let it go. */
function askForOwn(kept: Record<string, string>, { label }: WidgetElement): void {
  const gone = Object.entries(kept).filter(([key]) => !(key in localStorage))
  const question = `Instead of these settings, this browser shows what you added to “${label}” yourself. Delete what you added?`
  if (gone.length && !confirm(question)) for (const [key, text] of gone) localStorage.setItem(key, text)
}
