import type { LiveAppConfig } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import type FramedApplication from './FramedApplication'
import { addHandler, parseJSON } from './page'

const template = `<section aria-label="Advanced">
  <p>Send a message to the application to change it.</p>
  <label class="field">Topic <select id="topic" class="kesto-input" data-attach-point="topic"></select></label>
  <textarea id="data" class="kesto-input" rows="12" spellcheck="false" aria-label="Data to send"
    data-attach-point="data"></textarea>
  <button type="button" id="send" class="kesto-btn" data-attach-point="send">Send</button>
</section>`

/** Sample data for each topic, taken from the current application. */
const examples: Record<string, (liveConfig: LiveAppConfig, extent: unknown) => unknown> = {
  widgetChanged: (liveConfig) => liveConfig.widgetOnScreen.widgets?.[0],
  groupChanged: (liveConfig) => liveConfig.widgetPool.groups?.[0] ?? liveConfig.widgetOnScreen.groups?.[0],
  widgetPoolChanged: (liveConfig) => ({ ...liveConfig.widgetPool, panel: undefined, controllerId: '' }),
  openAtStartChange: (liveConfig) => ({ id: liveConfig.widgetOnScreen.widgets?.[0]?.id, isOnScreen: true }),
  loadingPageChanged: (liveConfig) => ({
    backgroundColor: liveConfig.loadingPage?.backgroundColor ?? '#508dca',
  }),
  mapChanged: (liveConfig) => ({ itemId: liveConfig.map.itemId }),
  mapOptionsChanged: (_, extent) => ({ extent }),
  appAttributeChanged: ({ title, subtitle, links }) => ({ title, subtitle, links }),
  layoutChanged: (liveConfig) => ({ map: { position: liveConfig.map.position } }),
  styleChanged: (liveConfig) => ({ name: liveConfig.theme?.styles?.[0] }),
  syncExtent: (_, extent) => extent,
  templateConfigChanged: (liveConfig) => liveConfig.templateConfig ?? {},
  actionTriggered: (liveConfig) => ({
    elementId: liveConfig.widgetOnScreen.widgets?.[0]?.id,
    action: 'highLight',
  }),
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
    addHandler(this.topic, 'change', () => this.showExample())
    const send = () => application.publish(this.topic.value, parseJSON(this.data.value, 'This'))
    addHandler(this.attached('send'), 'click', send)
    application.on('configChanged', () => {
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
