import type { LiveAppConfig } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import type FramedApplication from './FramedApplication'
import { parse, when } from './page'

const template = `<section aria-label="Advanced">
  <p>Send a message to the application to change it.</p>
  <label class="field">Topic <select id="topic" class="kesto-input" data-attach-point="topic"></select></label>
  <textarea id="data" class="kesto-input" rows="12" spellcheck="false" aria-label="Data to send"
    data-attach-point="data"></textarea>
  <button type="button" id="send" class="kesto-btn" data-attach-point="send">Send</button>
</section>`

/** Sample data for each topic, taken from the current application. */
const examples: Record<string, (live: LiveAppConfig, extent: unknown) => unknown> = {
  widgetChanged: (live) => live.widgetOnScreen.widgets?.[0],
  groupChanged: (live) => live.widgetPool.groups?.[0] ?? live.widgetOnScreen.groups?.[0],
  widgetPoolChanged: (live) => ({ ...live.widgetPool, panel: undefined, controllerId: '' }),
  openAtStartChange: (live) => ({ id: live.widgetOnScreen.widgets?.[0]?.id, isOnScreen: true }),
  loadingPageChanged: (live) => ({ backgroundColor: live.loadingPage?.backgroundColor ?? '#508dca' }),
  mapChanged: (live) => ({ itemId: live.map.itemId }),
  mapOptionsChanged: (_, extent) => ({ extent }),
  appAttributeChanged: ({ title, subtitle, links }) => ({ title, subtitle, links }),
  layoutChanged: (live) => ({ map: { position: live.map.position } }),
  styleChanged: (live) => ({ name: live.theme?.styles?.[0] }),
  syncExtent: (_, extent) => extent,
  templateConfigChanged: (live) => live.templateConfig ?? {},
  actionTriggered: (live) => ({ elementId: live.widgetOnScreen.widgets?.[0]?.id, action: 'highLight' }),
}

export default class Topics extends Control {
  private topic = this.attached<HTMLSelectElement>('topic')
  private data = this.attached<HTMLTextAreaElement>('data')

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    this.topic.replaceChildren(...Object.keys(examples).map((name) => new Option(name, name)))
    when(this.topic, 'change', () => this.showExample())
    const send = () => application.publish(this.topic.value, parse(this.data.value, 'This'))
    when(this.attached('send'), 'click', send)
    application.on('shown', () => {
      if (!this.data.value) this.showExample()
    })
  }

  /** There is no sample data until the application has loaded. */
  showExample(): void {
    if (!this.application.isRunning) return
    const map = this.application.window._viewerMap as { extent?: { toJson(): object } } | undefined
    const example = examples[this.topic.value]!(this.application.current, map?.extent?.toJson())
    this.data.value = JSON.stringify(example, null, 2) ?? ''
  }
}
