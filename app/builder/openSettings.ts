import type { WidgetElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import { isEqual } from 'kesto/utils/values'
import { before } from 'toolkit/aspect'
import { listen } from 'toolkit/Handle'
import { stripHTML } from 'toolkit/html'
import UnloadGuard from 'toolkit/UnloadGuard'
import type FramedApplication from './FramedApplication'
import { applicationUrl, showError } from './page'
import restoreUrls from './restoreUrls'

/** A dialog may take time to load. By then, the user may want another one. */
export interface DialogRequest {
  isWanted(): boolean
  onClosed(): void
}

/** Opens a tool's settings page in a dialog of the application, because it uses the application's controls. */
export default async function openSettings(
  application: FramedApplication,
  element: WidgetElement,
  { isWanted, onClosed }: DialogRequest,
): Promise<void> {
  const [WidgetManager, Popup] = await Promise.all([
    application.loadModule('kesto/WidgetManager'),
    application.loadModule('kesto/controls/Popup'),
  ])
  const manager = WidgetManager.getInstance()
  // Settings pages modify what they get, even if the user cancels. Loading also stores the version of the settings.
  const copy = structuredClone(element)
  copy.config = await manager.tryLoadWidgetConfig(copy)
  const stored = structuredClone(copy.config)
  const page = await manager.loadWidgetSettingPage(copy)
  if (!isWanted()) {
    page.destroy()
    return
  }
  // The browser asks before it closes the page, because unconfirmed settings would be lost.
  const unloadGuard = new UnloadGuard()
  // Some settings are entered in separate dialogs.
  const inputListener = listen(application.window.document, 'input', () => unloadGuard.setActive())
  const { ok, cancel } = application.window.kestoNls.common
  const saveSettings = async () => {
    // `getConfig` can delete what this browser has stored for the widget, to replace it with the new settings.
    const storageBefore = readLocalStorage()
    const edited = await (page as { getConfig(isFinal: boolean): unknown }).getConfig(true)
    if (edited === false) return
    confirmDeletion(storageBefore, element)
    closeDialog()
    const bases = [new URL(shared.getAmdFolderFromUri(element.uri!), applicationUrl).href, applicationUrl]
    const config = restoreUrls(edited, stored, bases)
    if (isEqual(config, stored)) return
    await application.changeElement(element, { version: copy.version, config } as WidgetElement)
  }
  const closeDialog = () => {
    unloadGuard.remove()
    dialog.close()
  }
  const dialog = new Popup({
    title: stripHTML(element.label),
    content: page,
    width: 840,
    height: 560,
    onClose: () => {
      // Users can press Escape by accident.
      if (unloadGuard.isActive && !window.confirm('Your changes haven’t been saved. Close anyway?'))
        return false
      page.destroy()
      inputListener.remove()
      unloadGuard.remove()
      // Once the dialog is gone, keyboard users continue where they opened it.
      queueMicrotask(onClosed)
      return true
    },
    buttons: [
      { label: ok, onClick: () => void saveSettings().catch(showError) },
      { label: cancel, classNames: ['kesto-btn-vacation'], onClick: closeDialog },
    ],
  })
  page.on('allow-ok', (isComplete) => (isComplete ? dialog.enableButton(0) : dialog.disableButton(0)))
  // Our own pages show the settings by themselves. Others wait for this call.
  let isShown = false
  const setConfigListener = before(page, 'setConfig', () => {
    isShown = true
  })
  page.startup()
  setConfigListener.remove()
  if (!isShown) page.setConfig(copy.config ?? {})
}

/** Browsers that don't store anything throw an error even on reading. */
function readLocalStorage(): Record<string, string> {
  try {
    return { ...localStorage }
  } catch {
    return {}
  }
}

/** Asks before what the user has added to a tool is deleted, and restores it if the user declines. */
function confirmDeletion(storageBefore: Record<string, string>, { label }: WidgetElement): void {
  const deleted = Object.entries(storageBefore).filter(([key]) => !(key in localStorage))
  const question = `Instead of these settings, this browser shows what you added to “${label}” yourself. Delete what you added?`
  if (deleted.length && !confirm(question)) for (const [key, text] of deleted) localStorage.setItem(key, text)
}
