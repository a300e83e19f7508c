/*
 * Shows help topics in a popover that is added to the document's body. `show` first stores the
 * options of the request, then sets `helpTopic`, whose setter builds a new popup from them, and
 * finally opens and positions it. At most one popup is kept: building another removes the previous
 * one. The map of online topics is requested once, by the constructor, and decides whether a popup
 * also has a link to the online documentation.
 */
import { locale } from 'toolkit/i18n'
import { toElement } from 'toolkit/template'
import has from '../../has'
import analysis from '../../nls/analysis'
import jsapi from '../../nls/jsapi'
import request from '../../request'
import _EventedWidget from '../_EventedWidget'
import findHelpPosition from './shared/findHelpPosition'
import {
  findLanguage,
  getDocumentationUrl,
  getHelpUrl,
  getTopicSize,
  type HelpMap,
  helpLanguages,
  showTopic,
} from './shared/helpPages'
import './css/closeIcon.css'
import './css/helpWindow.css'

export interface HelpOptions {
  helpId: string
  helpFileName?: string | null
  analysisGpServer?: string | null
  helpParentNode?: HTMLElement | null
  /** Whether the portal runs on premises. */
  isPortal?: boolean
}

/** The languages of the online documentation. */
const documentationLanguages = 'ar de es fr it ja ko ru nl pl pt-br pt-pt ro zh-cn zh-hk zh-tw'

const classes = 'corvaneHelpPopup corvaneHelpPopupWrapper corvaneAnalyisHelpWindow'
// A popover closes when the user clicks elsewhere or presses Escape, and then returns the focus.
const template = `
<div class="${classes}" popover role="dialog">
  <button type="button" class="corvaneAnalysisCloseIcon" autofocus></button>
  <iframe></iframe>
  <div class="actions"><a target="_help" rel="noopener"></a></div>
</div>`

/** Shows a topic of a tool's help beside the link that opened it. */
export default class HelpWindow extends _EventedWidget {
  override readonly declaredClass = 'corvane.controls.analysis.HelpWindow'
  onlineHelpMap: HelpMap = {}
  helpFileName = ''
  isPortal = false
  showLearnMore = false
  /**
   * Determined once, when the window is created, whereas the language of the page is looked up
   * again for each topic.
   */
  readonly isRightToLeft = /^(ar|he)(-|$)/.test(locale.current)
  #analysisGpServer: string | null = null
  #popup: HTMLElement | null = null

  constructor() {
    super({ baseClass: 'corvaneAnalyisHelpWindow' })
    // Until the map arrives, or if it can't be read, `onlineHelpMap` stays empty, so topics are
    // shown without the link to the online documentation.
    request<{ map?: HelpMap }>({ url: getHelpUrl('helpmap.json') }).then(
      ({ map }) => (this.onlineHelpMap = map ?? {}),
      (error) => console.warn("The links to the online documentation can't be read.", error),
    )
    // The popup is a child of the body rather than of this widget, so it needs a clean-up of its
    // own.
    this.own({ remove: () => this.close() })
  }

  show(event: MouseEvent, options: HelpOptions): void {
    // The setter of `helpTopic` reads the file name, the server and `isPortal`, so these three
    // must be set before it runs.
    this.helpFileName = options.helpFileName ?? ''
    this.#analysisGpServer = options.analysisGpServer ?? null
    this.isPortal = options.isPortal ?? false
    this.helpTopic = options.helpId
    const popup = this.#popup!
    // A closed popover isn't rendered and would measure 0 by 0, so it has to be open before its
    // size is read.
    popup.showPopover()
    const { offsetWidth: width, offsetHeight: height } = popup
    // Unlike `innerWidth` and `innerHeight`, these sizes leave out the scroll bars.
    const { clientWidth, clientHeight } = document.documentElement
    const page = { width: clientWidth, height: clientHeight }
    const panel = options.helpParentNode?.getBoundingClientRect()
    const { left, top } = findHelpPosition(
      getClickPosition(event),
      { width, height },
      page,
      this.isRightToLeft,
      panel,
    )
    Object.assign(popup.style, { left: `${left}px`, top: `${top}px` })
  }

  /**
   * Can be called at any time: it does nothing without a popup, and removing one that has already
   * left the document has no effect.
   */
  close(): void {
    this.#popup?.remove()
    this.#popup = null
  }

  /** Builds the window for a topic of the current help file. */
  set helpTopic(topic: string) {
    this.close()
    const { helpFileName } = this
    const popup = toElement(template)
    popup.ariaLabel = analysis.analysisHelp.help
    const closeButton = popup.querySelector('button')!
    closeButton.title = closeButton.ariaLabel = jsapi.common.close
    closeButton.addEventListener('click', () => popup.hidePopover())
    // The event is also sent when the popover opens, hence the check of its state. Removing the
    // element here covers every way of closing it: the button, Escape and a click elsewhere.
    popup.addEventListener('toggle', () => !popup.matches(':popover-open') && popup.remove())

    const frame = popup.querySelector('iframe')!
    // The frame gets its size from the topic and not from the loaded page, so `show` can measure
    // the popup while the page is still loading.
    const { w, h } = getTopicSize(topic)
    const size = has('corvane-mobile') ? ['50vw', '90vh'] : [`${w}px`, `${h}px`]
    Object.assign(frame, { id: topic, title: analysis.analysisHelp.help })
    Object.assign(frame.style, { width: size[0], height: size[1] })
    // The same topic has separate anchors for the two kinds of portal: `distances` becomes
    // `distances-PortalOnly` if `isPortal` is set, and otherwise `distances-OnlineOnly`.
    const anchor = `${topic}${this.isPortal ? '-PortalOnly' : '-OnlineOnly'}`
    void showTopic(frame, helpFileName, findLanguage(helpLanguages), anchor)

    // Undefined if either the help file or the topic isn't in the map; the row with the link is
    // then hidden.
    const path = this.onlineHelpMap[helpFileName]?.[topic]
    this.showLearnMore = !!path
    const link = popup.querySelector('a')!
    link.textContent = analysis.analysisHelp.learnMore
    link.href = path
      ? getDocumentationUrl(path, findLanguage(documentationLanguages) ?? 'en', this.#analysisGpServer)
      : '#'
    link.parentElement!.hidden = !path
    document.body.append(popup)
    this.#popup = popup
  }
}

/** A click by keyboard has no position, so use that of the link. */
function getClickPosition({ detail, clientX, clientY, target }: MouseEvent): { x: number; y: number } {
  // `detail` counts the clicks of a mouse and is 0 for a click by keyboard.
  if (detail || !(target instanceof Element)) return { x: clientX, y: clientY }
  // A link from 100 to 120 whose bottom is at 50 gives the point (110, 50), the middle of its
  // lower edge.
  const { left, right, bottom } = target.getBoundingClientRect()
  return { x: (left + right) / 2, y: bottom }
}
