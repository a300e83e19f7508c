import application from './application.js'
import { $, on } from './page.js'
import parse from './parse.js'

/** What each topic carries, made of what the application shows now. */
const examples = {
  widgetChanged: (live) => live.widgetOnScreen.widgets[0],
  groupChanged: (live) => live.widgetPool.groups?.[0] ?? live.widgetOnScreen.groups?.[0],
  widgetPoolChanged: (live) => ({ ...live.widgetPool, panel: undefined, controllerId: '' }),
  openAtStartChange: (live) => ({ id: live.widgetOnScreen.widgets[0]?.id, isOnScreen: true }),
  loadingPageChanged: (live) => ({ backgroundColor: live.loadingPage?.backgroundColor ?? '#508dca' }),
  mapChanged: (live) => ({ itemId: live.map.itemId }),
  mapOptionsChanged: () => ({ extent: extent() }),
  appAttributeChanged: ({ title, subtitle, links }) => ({ title, subtitle, links }),
  layoutChanged: (live) => ({ map: { position: live.map.position } }),
  styleChanged: (live) => ({ name: live.theme?.styles[0] }),
  syncExtent: extent,
  templateConfigChanged: (live) => live.templateConfig ?? {},
  actionTriggered: (live) => ({ elementId: live.widgetOnScreen.widgets[0]?.id, action: 'highLight' }),
}

function extent() {
  return application.window._viewerMap?.extent.toJson()
}

export async function showExample() {
  const example = examples[$('topic').value](await application.current())
  $('data').value = JSON.stringify(example, null, 2) ?? ''
}

$('topic').replaceChildren(...Object.keys(examples).map((name) => new Option(name)))
on($('topic'), 'change', showExample)
on($('send'), 'click', () => application.publish($('topic').value, parse($('data').value, 'This')))
