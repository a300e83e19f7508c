import type { ConfigElement, LiveAppConfig } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import PoolControllerMixin from 'kesto/PoolControllerMixin'
import { hasContent } from 'themes/shared/PoolOpener'
import showMarkup from 'toolkit/showMarkup'
import type IconStrip from './IconStrip'

/** Shows the application's title and a strip of icons for the pool. */
export default abstract class StripController extends PoolControllerMixin(BaseWidget) {
  abstract strip: IconStrip
  protected titleNode = this.attached('titleNode')

  protected abstract select(element: ConfigElement): void
  /** The earlier name of `select`, which copies of our themes may still use. */
  protected choose?(element: ConfigElement): void

  override postCreate(): void {
    super.postCreate()
    showMarkup(this.titleNode, this.appConfig.title)
    this.own(this.strip.on('select', (element) => this.selectElement(element)))
  }

  override startup(): void {
    super.startup()
    const elements = this.shownElements
    this.strip.show(elements)
    const initialElement = elements.findLast(({ openAtStart }) => openAtStart)
    // The user or a widget may already have opened it. Selecting it again would close it.
    if (initialElement && !this.getOpenedIds()?.includes(initialElement.id))
      this.selectElement(initialElement)
  }

  private selectElement(element: ConfigElement): void {
    if (this.select) this.select(element)
    else this.choose?.(element)
  }

  protected get shownElements(): ConfigElement[] {
    return this.getAllConfigs().filter(hasContent)
  }

  override onAppConfigChanged(_appConfig: LiveAppConfig, reason: string, changed: unknown): void {
    const changes = changed as Partial<LiveAppConfig>
    if (reason === 'attributeChange' && 'title' in changes) showMarkup(this.titleNode, changes.title)
  }

  override revealIcons(id: string): (Element | null)[] {
    const icon = this.strip.iconOf(id)
    if (icon) this.strip.reveal(icon)
    return [icon ?? this.domNode.querySelector(`[settingId="${CSS.escape(id)}"]`)]
  }
}
