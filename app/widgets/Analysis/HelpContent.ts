import {
  findLanguage,
  getDocumentationUrl,
  getHelpUrl,
  getTopicSize,
  type HelpMap,
  helpLanguages,
  showTopic,
} from 'corvane/controls/analysis/shared/helpPages'
import { isDefined } from 'corvane/lang'
import request from 'corvane/request'
import Popup from 'kesto/controls/Popup'
import appUrl from 'toolkit/appUrl'
import { fillTemplate, toElement } from 'toolkit/template'

interface HelpOptions {
  helpId: string
  helpFileName: string
  analysisGpServer?: string | null
}

const documentationLanguages = 'ar da de es fr it ja ko ru nl no pl pt-br pt-pt ro sv zh-cn'

const template = `
<div>
  <iframe id="\${topic}" title="\${title}" src="\${page}" width="\${w}" height="\${h}" style="border: 0; margin: 0; max-width: 100%"></iframe>
  <div class="actionList \${hidden}" \${hidden}><a href="\${link}" target="_help" rel="noopener">\${learnMore}</a></div>
</div>`

/** Shows topics of the analysis tools' help in dialogs. */
export default class HelpContent {
  readonly nls: { learnMore: string }
  readonly basePath = appUrl('corvane/controls/analysis')
  onlineHelpMap: HelpMap = {}
  /** Whether the last topic has a page in the online documentation. */
  showLearnMore = false
  helpFileName = ''
  _analysisGpServer: string | null = null
  structure = ''

  constructor({ nls }: { nls: { learnMore: string } }) {
    this.nls = nls
    const url = this._getAbsoluteUrl(`${this.basePath}/help/helpmap.json`)
    request<{ map?: HelpMap }>({ url }).then(
      ({ map }) => (this.onlineHelpMap = map ?? {}),
      // Without this file, topics only lack their link to the online documentation.
      () => undefined,
    )
  }

  show(_event: Event | null, { helpId, helpFileName, analysisGpServer = null }: HelpOptions): void {
    this.helpFileName = helpFileName
    this._analysisGpServer = analysisGpServer
    this._setHelpTopic(helpId)
    const content = toElement(this.structure)
    new Popup({ title: helpFileName, content, width: 480, maxHeight: 300 })
    void showTopic(content.querySelector('iframe')!, helpFileName, findLanguage(helpLanguages), helpId)
  }

  generateHelpUrl(helpFileName: string, topic: string): string {
    return `${getHelpUrl(`${helpFileName}.html`, findLanguage(helpLanguages))}#${topic}`
  }

  _setHelpTopic(topic: string): void {
    const { helpFileName, nls } = this
    const path = this.onlineHelpMap[helpFileName]?.[topic]
    this.showLearnMore = isDefined(path)
    const language = findLanguage(documentationLanguages) ?? 'en'
    this.structure = fillTemplate(template, {
      topic,
      title: helpFileName,
      page: this.generateHelpUrl(helpFileName, topic),
      ...this._computeSize(topic),
      hidden: path ? '' : 'hidden',
      link: path ? getDocumentationUrl(path, language, this._analysisGpServer) : '#',
      learnMore: nls.learnMore,
    })
  }

  _computeSize(topic: string): { w: number; h: number } {
    return getTopicSize(topic)
  }

  _getAbsoluteUrl(url: string): string {
    if (url.startsWith('//')) return location.protocol + url
    return url.startsWith('/') ? `${location.protocol}//${location.host}${url}` : url
  }
}
