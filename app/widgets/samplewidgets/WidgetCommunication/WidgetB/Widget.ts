import BaseWidget from 'kesto/BaseWidget'
import { html, render } from 'lit-html'

interface Message {
  message: string
}

/** Shows what widget A publishes, and fetches what it published before. */
export default class Widget extends BaseWidget {
  static override baseClass = 'kesto-widget-widgetb'

  private messageNode = this.attached('messageNode')

  override startup(): void {
    super.startup()
    this.fetchDataByName('WidgetA')
  }

  override onReceiveData(name: string, widgetId: string, data: unknown, history: unknown): void {
    if (name !== 'WidgetA') return
    const entries = Array.isArray(history) ? (history as Message[]) : []
    const block = document.createElement('div')
    block.style.margin = '10px'
    render(
      html`<b>Receive data from</b>:${name}<br />
        <b>widgetId:</b>${widgetId}<br />
        <b>data:</b>${(data as Message).message}<br />
        <b>historyData:</b>${history === true ? 'true. Fetch again.' : ''}
        ${entries.map((entry, index) => html`<br />${index}:${entry.message}`)}`,
      block,
    )
    this.messageNode.append(block)
    // Live data only tells that there is a history.
    if (history === true) this.fetchDataByName('WidgetA')
  }
}
