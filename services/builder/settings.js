import application from './application.js'
import { twinsOf } from './furnish.js'

/** A tool's settings page stands in a dialog of the application, whose controls it is made of. */
export default async function openSettings(element, onClosed) {
  const [WidgetManager, Popup] = await Promise.all([
    application.load('kesto/WidgetManager'),
    application.load('kesto/controls/Popup'),
  ])
  const manager = WidgetManager.getInstance()
  // Pages change what they are given, also when the user cancels. Loading notes the version of the settings.
  const edition = structuredClone(element)
  edition.config = await manager.tryLoadWidgetConfig(edition)
  const page = await manager.loadWidgetSettingPage(edition)
  const { ok, cancel } = application.window.kestoNls.common
  const dialog = new Popup({
    titleLabel: element.label,
    content: page,
    width: 840,
    height: 560,
    onClose: () => {
      page.destroy()
      // Once the dialog is gone, who works with the keyboard goes on where it was opened.
      queueMicrotask(onClosed)
    },
    buttons: [
      {
        label: ok,
        onClick: async () => {
          // What this browser kept of a widget gives way to the new settings.
          const kept = { ...localStorage }
          const edited = await page.getConfig(true)
          if (edited === false) return
          askForOwn(kept, element)
          dialog.close()
          const { version } = edition
          for (const twin of [element, ...twinsOf(element, await application.current())])
            application.publish('widgetChanged', { ...twin, version, config: edited })
        },
      },
      { label: cancel, classNames: ['kesto-btn-vacation'] },
    ],
  })
  page.on('allow-ok', (isComplete) => (isComplete ? dialog.enableButton(0) : dialog.disableButton(0)))
  page.startup()
}

/** What somebody added to a tool is theirs, and comes back unless they let it go. */
function askForOwn(kept, { label }) {
  const gone = Object.entries(kept).filter(([key]) => !(key in localStorage))
  const question = `This browser shows what you added to “${label}” yourself in place of these settings. Delete that?`
  if (gone.length && !confirm(question)) for (const [key, text] of gone) localStorage.setItem(key, text)
}
