import BaseWidget from 'kesto/BaseWidget'
import make from 'toolkit/make'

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
    const block = make('div')
    block.style.margin = '10px'
    const lines = {
      'Receive data from': name,
      widgetId,
      data: (data as Message).message,
      historyData: history === true ? 'true. Fetch again.' : '',
    }
    for (const [label, text] of Object.entries(lines)) {
      const line = make('div')
      line.append(make('b', '', { textContent: `${label}:` }), text)
      block.append(line)
    }
    for (const [index, entry] of entries.entries())
      block.append(make('div', '', { textContent: `${index}:${entry.message}` }))
    this.messageNode.append(block)
    // If `history` is true, the publisher keeps earlier data, which has to be fetched.
    if (history === true) this.fetchDataByName('WidgetA')
  }
}
