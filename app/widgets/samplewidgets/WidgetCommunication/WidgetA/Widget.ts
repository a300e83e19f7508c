import BaseWidget from 'kesto/BaseWidget'

/** Publishes data that other widgets can receive, and opens another widget. */
export default class Widget extends BaseWidget {
  static override baseClass = 'kesto-widget-widgeta'

  private count = 0
  private countWithHistory = 0

  override postCreate(): void {
    this.listen(this.attached('publish'), 'click', () => this._onPublishClick())
    this.listen(this.attached('publishHis'), 'click', () => this._onPublishHisClick())
    this.listen(this.attached('load'), 'click', () => void this._onLoadWidgetBClick())
  }

  _onPublishClick(): void {
    this.publishData({ message: 'I am widget A.' })
    this.attached('pubInfoNode').textContent = `Publish ${++this.count}`
  }

  _onPublishHisClick(): void {
    this.publishData({ message: 'I am widget A.' }, true)
    this.attached('pubHisInfoNode').textContent = `Publish ${++this.countWithHistory}`
  }

  async _onLoadWidgetBClick(): Promise<void> {
    const info = this.attached('loadWidgetBInfoNode')
    const [element] = this.appConfig.getConfigElementsByName('WidgetB')
    if (!element?.id) {
      info.textContent = 'Widget B is not configured.'
      return
    }
    if (this.widgetManager.getWidgetById(element.id)) {
      info.textContent = 'Widget B has been loaded.'
      return
    }
    const widget = await this.openWidgetById(element.id).catch((error) => console.error(error))
    if (widget) info.textContent = `${widget.name} is loaded`
  }
}
