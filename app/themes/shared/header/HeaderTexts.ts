import type { LiveAppConfig, Position } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import { typedUrl } from 'toolkit/links'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import template from './template'

export type SwitchableName = 'title' | 'links' | 'subtitle'
type SwitchableElement = HTMLElement & { visible?: boolean }

export interface Link {
  label: string
  url: string
}

/** The texts of every theme's header. */
export type HeaderLabels = Record<
  'signin' | 'signout' | 'signInTo' | 'cantSignOutTip' | 'about' | 'menu' | 'more',
  string
>

/** The content box of the header. */
export interface Box {
  w: number
  h: number
}

const switchableNames: SwitchableName[] = ['title', 'links', 'subtitle']

/** The distance between the texts and the icons, in pixels. */
const gap = 16

/** Logo, title, subtitle, and links. All but the logo are hidden, in turn, when the icons need the room. */
export default abstract class HeaderTexts extends BaseWidget<HeaderLabels> {
  static override baseClass = 'kesto-widget-header-controller'
  static override templateString = template

  height = 48
  iconWidth = 0
  headerNode = this.attached('headerNode')
  logoNode = this.attached<HTMLImageElement>('logoNode')
  titleNode = this.attached('titleNode')
  subtitleNode = this.attached('subtitleNode')
  linksNode = this.attached('linksNode')
  dynamicLinksNode = this.attached('dynamicLinksNode')
  switchableElements: Record<SwitchableName, SwitchableElement> = {
    title: this.titleNode,
    links: this.linksNode,
    subtitle: this.subtitleNode,
  }

  override postCreate(): void {
    super.postCreate()
    const { title = '', subtitle = '', logo = '', links = [] } = this.appConfig
    this.applyHeight(this.position)
    this.showLogo(logo)
    showMarkup(this.titleNode, title)
    showMarkup(this.subtitleNode, subtitle)
    this._createDynamicLinks(links)
  }

  override setPosition(position: Position, container?: HTMLElement | string): void {
    this.applyHeight(position)
    super.setPosition(position, container)
  }

  private applyHeight({ height }: Position): void {
    if (height) this.height = Number.parseFloat(String(height)) || this.height
    this._setElementsSize()
  }

  /** The style sheet derives all sizes from the height of the bar. */
  _setElementsSize(): void {
    this.domNode.style.setProperty('--header-height', `${this.height}px`)
  }

  private showLogo(logo: string): void {
    const url = typedUrl(logo)
    if (url) this.logoNode.src = url
    else this.logoNode.removeAttribute('src')
    this.logoNode.classList.toggle('hide-logo', !url)
  }

  override onAppConfigChanged(appConfig: LiveAppConfig, reason: string, changed: unknown): void {
    super.onAppConfigChanged(appConfig, reason, changed)
    if (reason === 'attributeChange') this._onAttributeChange(appConfig, changed as Partial<LiveAppConfig>)
  }

  /** Updates the texts that have changed. The configuration already has the new ones. */
  _onAttributeChange(_appConfig: LiveAppConfig, changes: Partial<LiveAppConfig>): void {
    if ('title' in changes) showMarkup(this.titleNode, changes.title)
    if ('subtitle' in changes) showMarkup(this.subtitleNode, changes.subtitle)
    if ('logo' in changes) this.showLogo(changes.logo ?? '')
    if (changes.links) this._createDynamicLinks(changes.links)
    this.resize()
  }

  /** On right-to-left pages, the text direction puts the first link on the right. */
  _createDynamicLinks(links: Link[]): void {
    this.dynamicLinksNode.replaceChildren(
      ...links.map((link) => makeLink(link, 'kesto-link kesto-align-leading kesto-leading-margin1')),
    )
  }

  protected getBox(): Box {
    const { clientWidth, clientHeight } = this.domNode
    const { paddingLeft, paddingRight } = getComputedStyle(this.domNode)
    return {
      w: clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight),
      h: clientHeight,
    }
  }

  /** The width for icons beside the texts that are currently visible. */
  _getContainerWidth(box: Box): number {
    return box.w - this.headerNode.offsetWidth - gap
  }

  _getEmptyWidth(_box: Box): number {
    return gap
  }

  /** Hides subtitle, links, and title, in turn, until the icons have room: two of them, unless `minWidth` is given. */
  _calcContainerAndEmptyWidth(
    box: Box,
    minWidth = 2 * this.iconWidth,
  ): { containerWidth: number; emptyWidth: number } {
    let containerWidth = this._getContainerWidth(box)
    let emptyWidth = this._getEmptyWidth(box)
    const steps: SwitchableName[][] = this.switchableElements.subtitle.visible
      ? [['title', 'links'], ['title'], []]
      : [[]]
    for (const names of steps) {
      if (containerWidth >= minWidth) break
      this._showSwitchableElements(names)
      containerWidth = this._getContainerWidth(box)
    }
    if (containerWidth < minWidth) {
      emptyWidth -= minWidth - containerWidth
      containerWidth = minWidth
    }
    return { containerWidth, emptyWidth }
  }

  _showSwitchableElements(names: SwitchableName[] = switchableNames): void {
    for (const name of switchableNames) {
      const element = this.switchableElements[name]
      element.visible = names.includes(name)
      element.hidden = !element.visible
    }
  }
}

/** Creates a configured link. It leads nowhere unless its URL is that of a page, a file, or a mailbox. */
export function makeLink({ label, url }: Link, className: string): HTMLAnchorElement {
  const anchor = make('a', className, { target: '_blank', rel: 'noopener' })
  const href = typedUrl(url)
  if (href) anchor.href = href
  showMarkup(anchor, label)
  return anchor
}
