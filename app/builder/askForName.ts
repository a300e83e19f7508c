import type { ConfigElement, WidgetElement } from 'kesto/AppConfig'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import { isGroup } from './authored'
import type FramedApplication from './FramedApplication'
import type { DialogRequest } from './openSettings'
import { showError } from './page'

/**
 * Asks for a tool's name, in a dialog like that for its settings. If it is left empty, the tool has the widget's own
 * name, which users see in their language.
 */
export default async function askForName(
  application: FramedApplication,
  element: ConfigElement,
  { isWanted, onClosed }: DialogRequest,
): Promise<void> {
  const Popup = await application.loadModule('kesto/controls/Popup')
  const defaults = isGroup(element) ? {} : await readDefaults(application, element)
  if (!isWanted()) return
  const field = make('input', 'kesto-input', {
    value: element.label ?? '',
    placeholder: defaults.label ?? '',
  })
  const content = make('label', 'field', { textContent: 'Name ' })
  content.append(field)
  const saveName = () => {
    const label = field.value.trim() || defaults.label
    dialog.close()
    if (!label || label === element.label) return
    void application.changeElement(element, { ...defaults, label }).catch(showError)
  }
  field.addEventListener('keydown', ({ key }) => {
    if (key === 'Enter') saveName()
  })
  const { ok, cancel } = application.window.kestoNls.common
  const dialog = new Popup({
    title: stripHTML(element.label),
    content: { domNode: content },
    width: 400,
    autoHeight: true,
    onClose: () => queueMicrotask(onClosed),
    buttons: [
      { label: ok, onClick: saveName },
      { label: cancel, classNames: ['kesto-btn-vacation'] },
    ],
  })
  field.select()
}

/** Reads the widget's own name from its folder. */
async function readDefaults(
  application: FramedApplication,
  { uri }: WidgetElement,
): Promise<Pick<WidgetElement, 'label' | 'manifest'>> {
  const widget = { uri } as WidgetElement
  await application.withManifests({ map: {}, widgetOnScreen: {}, widgetPool: { widgets: [widget] } })
  return { label: widget.label, manifest: widget.manifest }
}
