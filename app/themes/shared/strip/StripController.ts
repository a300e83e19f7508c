import type { ConfigElement, LiveAppConfig } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import PoolControllerMixin from 'kesto/PoolControllerMixin'
import { hasContent } from 'themes/shared/header/PoolOpener'
import { sanitizeHTML } from 'toolkit/html'
import type IconStrip from './IconStrip'

/** Shows the application's title and a strip of icons for the pool. */
export default abstract class StripController extends PoolControllerMixin(BaseWidget) {
  abstract strip: IconStrip
  protected titleNode = this.attached('titleNode')

  protected abstract choose(element: ConfigElement): void

  override postCreate(): void {
    super.postCreate()
    this.titleNode.innerHTML = sanitizeHTML(this.appConfig.title)
    this.own(this.strip.on('choose', (element) => this.choose(element)))
  }

  override startup(): void {
    super.startup()
    const elements = this.shownElements
    this.strip.show(elements)
    const first = elements.findLast(({ openAtStart }) => openAtStart)
    if (first) this.choose(first)
  }

  protected get shownElements(): ConfigElement[] {
    return this.getAllConfigs().filter(hasContent)
  }

  override onAppConfigChanged(appConfig: LiveAppConfig, reason: string, changed: unknown): void {
    // Phones and large screens have a configuration each.
    this.appConfig = appConfig
    const changes = changed as Partial<LiveAppConfig>
    if (reason === 'attributeChange' && 'title' in changes)
      this.titleNode.innerHTML = sanitizeHTML(changes.title)
  }

  override onAction(action: string, data: unknown): void {
    if (action !== 'highLight' && action !== 'removeHighLight') return
    const { widgetId } = (data ?? {}) as { widgetId?: string }
    for (const node of this.domNode.querySelectorAll('.kesto-highlight'))
      node.classList.remove('kesto-highlight')
    if (action === 'highLight' && widgetId) this.highlight(widgetId)
  }

  private highlight(id: string): void {
    const icon = this.strip.iconOf(id)
    const node = icon ?? this.domNode.querySelector(`[settingId="${CSS.escape(id)}"]`)
    if (icon) this.strip.reveal(icon)
    node?.classList.add('kesto-highlight')
  }
}
