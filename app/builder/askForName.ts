import type { ConfigElement, WidgetElement } from 'kesto/AppConfig'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type FramedApplication from './FramedApplication'
import { isGroup } from './made'
import type { Wish } from './openSettings'
import { tell } from './page'

/**
 * Asks for a tool's name, in a dialog like that for its settings. If it is left empty, the tool has the widget's own
 * name, which users see in their language.
 */
export default async function askForName(
  application: FramedApplication,
  element: ConfigElement,
  { isWanted, onClosed }: Wish,
): Promise<void> {
  const Popup = await application.module('kesto/controls/Popup')
  const own = isGroup(element) ? {} : await readOwn(application, element)
  if (!isWanted()) return
  const field = make('input', 'kesto-input', { value: element.label ?? '', placeholder: own.label ?? '' })
  const content = make('label', 'field', { textContent: 'Name ' })
  content.append(field)
  const confirm = () => {
    const label = field.value.trim() || own.label
    dialog.close()
    if (!label || label === element.label) return
    void application.changeElement(element, { ...own, label }).catch(tell)
  }
  field.addEventListener('keydown', ({ key }) => {
    if (key === 'Enter') confirm()
  })
  const { ok, cancel } = application.window.kestoNls.common
  const dialog = new Popup({
    title: stripHTML(element.label),
    content: { domNode: content },
    width: 400,
    autoHeight: true,
    onClose: () => queueMicrotask(onClosed),
    buttons: [
      { label: ok, onClick: confirm },
      { label: cancel, classNames: ['kesto-btn-vacation'] },
    ],
  })
  field.select()
}

/** Reads the widget's own name from its folder. */
async function readOwn(
  application: FramedApplication,
  { uri }: WidgetElement,
): Promise<Pick<WidgetElement, 'label' | 'manifest'>> {
  const own = { uri } as WidgetElement
  await application.withManifests({ map: {}, widgetOnScreen: {}, widgetPool: { widgets: [own] } })
  return { label: own.label, manifest: own.manifest }
}
