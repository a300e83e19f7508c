import '../css/PopupTemplate.css'
import dateIn, { orderIn } from 'rules/time/dateIn'
import { sanitizeHTML } from 'toolkit/html'
import Loading from 'toolkit/Loading'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import { escapeHTML, escapeWithin } from 'toolkit/template'
import type Graphic from '../graphic'
import InfoTemplate, { type Content } from '../InfoTemplate'
import type FeatureLayer from '../layers/FeatureLayer'
import type { AttachmentInfo } from '../layers/features/attachments'
import fieldText, { linkedText, numberText } from '../layers/fieldText'
import withLayerFieldNames from '../layers/withLayerFieldNames'
import jsapi from '../nls/jsapi'
import createAttachmentLink from './createAttachmentLink'
import createChart from './popup/createChart'
import type { PopupFieldInfo, PopupInfo, PopupMediaInfo } from './popup/PopupInfo'

export type { PopupFieldInfo, PopupInfo, PopupMediaInfo } from './popup/PopupInfo'

/** Fills a pop-up as configured in a web map. */
export default class PopupTemplate extends InfoTemplate {
  override readonly declaredClass = 'corvane.controls.PopupTemplate'
  /** The attribute names of the last feature. */
  #lastNames = ''

  constructor(public info: PopupInfo) {
    super(
      (graphic) => this.#matchFieldNames(graphic).#fill(this.info.title ?? '', graphic),
      (graphic) => this.#matchFieldNames(graphic).#createContent(graphic),
    )
  }

  /** For a layer in a map service, the exact field names are known only from the clicked feature. */
  #matchFieldNames({ attributes }: Graphic): this {
    const names = Object.keys(attributes)
    const joinedNames = names.join()
    if (joinedNames !== this.#lastNames) this.info = withLayerFieldNames(this.info, names)
    this.#lastNames = joinedNames
    return this
  }

  #createContent(graphic: Graphic): Content {
    const { info } = this
    const content = document.createElement('div')
    content.className = 'corvaneViewPopup'
    const title = this.#fill(info.title ?? '', graphic)
    const main = info.description ? this.#fill(info.description, graphic, true) : this.#createTable(graphic)
    const media = (info.mediaInfos ?? []).map((entry) => this.#createMedia(entry, graphic)).join('')
    const heading = title && `<div class="header">${sanitizeHTML(title)}</div>`
    const attachments = make('div', 'attachmentsSection hidden')
    content.append(
      showMarkup(
        make('div', 'mainSection'),
        `${heading}<div class="hzLine"></div>${sanitizeHTML(main)}<div class="break"></div>`,
      ),
      attachments,
      showMarkup(make('div', `mediaSection${media ? '' : ' hidden'}`), media),
    )
    if (info.showAttachments) showAttachments(graphic, attachments)
    return content
  }

  #createTable(graphic: Graphic): string {
    const visibleFields = (this.info.fieldInfos ?? []).filter(
      // Fields with a slash in their names are computed elsewhere. An empty row would suggest that there is no value.
      ({ visible, fieldName }) =>
        visible !== false && (!fieldName.includes('/') || fieldName in graphic.attributes),
    )
    const rows = visibleFields.map(({ fieldName, label, format }) => {
      const text = formatValue(graphic, fieldName, format)
      const value = this.#isRichText(fieldName) ? renderRichText(text) : linkedText(text)
      const name = escapeHTML(label || fieldName)
      return `<tr><th class="attrName" scope="row">${name}</th><td class="attrValue">${value}</td></tr>`
    })
    return `<table class="attrTable">${rows.join('')}</table>`
  }

  #createMedia({ type, title, caption, value }: PopupMediaInfo, graphic: Graphic): string {
    const html =
      type === 'image' ? this.#createImage(value, title, graphic) : this.#createChart(type, value, graphic)
    if (!html) return ''
    const texts = [title, caption].map((text) => (text ? this.#fill(text, graphic) : ''))
    return `<figure><figcaption><strong>${texts[0]}</strong> ${texts[1]}</figcaption>${html}</figure>`
  }

  #createImage({ sourceURL, linkURL }: PopupMediaInfo['value'], title = '', graphic: Graphic): string {
    const source = this.#fill(sourceURL ?? '', graphic)
    if (!source) return ''
    const image = `<img src="${source}" alt="${this.#fill(title, graphic)}">`
    const link = this.#fill(linkURL ?? '', graphic)
    return link ? `<a href="${link}" target="_blank">${image}</a>` : image
  }

  #createChart(
    type: PopupMediaInfo['type'],
    { fields = [], normalizeField }: PopupMediaInfo['value'],
    graphic: Graphic,
  ) {
    const divisor = normalizeField ? Number(graphic.attributes[normalizeField]) : 1
    if (!divisor) return ''
    const slices = fields.flatMap((name) => {
      const value = Number(graphic.attributes[name] ?? Number.NaN) / divisor
      const info = this.#findFieldInfo(name)
      const text = normalizeField ? formatRatio(value) : formatValue(graphic, name, info?.format)
      return Number.isFinite(value) ? { label: info?.label || name, value, text } : []
    })
    return slices.length ? createChart(type, slices) : ''
  }

  #isRichText(name: string): boolean {
    return this.#findFieldInfo(name)?.stringFieldOption === 'richtext'
  }

  #findFieldInfo(name: string): PopupFieldInfo | undefined {
    return this.info.fieldInfos?.find(({ fieldName }) => fieldName === name)
  }

  /** Inserts escaped values, each in its field's format. `isMultiline` keeps their line breaks. */
  #fill(text: string, graphic: Graphic, isMultiline = false): string {
    return text.replace(/\{([^{}]+)\}/g, (placeholder, name: string, index: number) => {
      if (!(name in graphic.attributes) && !this.#findFieldInfo(name))
        return /^[\p{L}\p{N}_./ -]+$/u.test(name) ? '' : placeholder
      const plain = formatValue(graphic, name, this.#findFieldInfo(name)?.format)
      const isInTag = text.lastIndexOf('<', index) > text.lastIndexOf('>', index)
      if (isMultiline && !isInTag && this.#isRichText(name)) return renderRichText(plain)
      const lines = isMultiline && !isInTag ? plain.split(/\r?\n/) : [plain]
      return lines.map((line) => escapeWithin(line, text, index)).join('<br>')
    })
  }
}

/** A record's markup, sanitized. Elements that it leaves open are closed at the end. */
function renderRichText(text: string): string {
  const markup = sanitizeHTML(text)
  return text.includes('<') ? markup : markup.replace(/\r?\n/g, '<br>')
}

/** Rounds to three significant digits, or larger values to a whole number. */
function formatRatio(value: number): string {
  return numberText(Math.abs(value) < 100 ? Number(value.toPrecision(3)) : Math.round(value))
}

function formatValue(graphic: Graphic, name: string, format?: PopupFieldInfo['format']): string {
  const layer = graphic.getLayer() as Partial<FeatureLayer> | null
  const { attributes } = graphic
  const value = attributes[name]
  if (!format?.dateFormat || typeof value !== 'string') return fieldText(attributes, name, layer, format)
  // Other records may show whether "1/2/2025" is in January or in February.
  const cells = (layer?.graphics ?? []).map(({ attributes }) => String(attributes[name] ?? ''))
  return fieldText({ ...attributes, [name]: dateIn(value, orderIn(cells)) ?? value }, name, layer, format)
}

/** Lists the feature's attachments once they have loaded, or shows an error. */
function showAttachments(graphic: Graphic, section: HTMLElement): void {
  const layer = graphic.getLayer() as Partial<FeatureLayer> | null
  if (!layer?.hasAttachments || !layer.queryAttachmentInfos || !layer.objectIdField) return
  const objectId = Number(graphic.attributes[layer.objectIdField])
  const container = make('div')
  const show = (attachments: AttachmentInfo[]) => {
    const list = make('ul')
    for (const info of attachments) {
      const [entry, link] = [make('li'), createAttachmentLink(info)]
      link.textContent = info.name
      entry.append(link)
      list.append(entry)
    }
    container.replaceChildren(...(attachments.length ? [list] : []))
  }
  // Hidden by the style sheet while the list below it is empty.
  section.append(make('div', 'header', { textContent: jsapi.widgets.popup.NLS_attach }), container)
  section.classList.remove('hidden')
  void new Loading(container, () => layer.queryAttachmentInfos!(objectId), show).run()
}
