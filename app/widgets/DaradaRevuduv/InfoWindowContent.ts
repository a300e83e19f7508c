import ReviewerAttributes from 'corvane/tasks/vettra/ReviewerAttributes'
import ReviewerLifecycle from 'corvane/tasks/vettra/ReviewerLifecycle'
import portalUrlUtils from 'kesto/portalUrlUtils'
import tokenUtils from 'kesto/tokenUtils'
import Control from 'toolkit/Control'
import PageKeeper from 'toolkit/PageKeeper'
import type texts from './nls/strings.json'
import type ReportConfig from './ReportConfig'

export interface FormOptions extends Pick<ReportConfig, 'includeReportedBy' | 'defaultUserName'> {
  nls: typeof texts
  /** The tab that it belongs to; each has errors of its own to choose from. */
  title: string
  portalUrl: string
  layerName: string
}

const template = `
<form class="vqs-info-window-form" novalidate>
  <p><span>\${nls.layerLabel}</span><strong data-attach-point="layerNode" dir="auto"></strong></p>
  <label>\${nls.reviewStatusLabel}
    <select class="kesto-input vqs-infowindow-input" name="reviewStatus" required data-attach-point="statusNode"></select>
  </label>
  <label>\${nls.notesLabel}
    <textarea class="kesto-input vqs-infowindow-input" name="notes" rows="2" dir="auto" data-attach-point="notesNode"></textarea>
  </label>
  <label><span>\${nls.severityLabel} <small>\${nls.severityHint}</small></span>
    <select class="kesto-input vqs-infowindow-input" name="severity" data-attach-point="severityNode">
      <option>1</option><option>2</option><option>3</option><option>4</option><option selected>5</option>
    </select>
  </label>
  <label class="dynamicRow" data-attach-point="reportedByRow">\${nls.reportedByLabel}
    <input class="kesto-input vqs-infowindow-input" name="reviewTechnician" autocomplete="name" dir="auto" data-attach-point="reportedByNode">
  </label>
  <div class="vqs-buttons"><button type="submit" class="kesto-btn">\${nls.reportButton}</button></div>
</form>`

/** What somebody says of an error: it stands in the map's pop-up window, at the place. */
export default class InfoWindowContent extends Control<{ 'report-submit': [ReviewerAttributes] }> {
  reviewerAttributes = new ReviewerAttributes()
  /** On its way: what was typed is needed again if it doesn't arrive. */
  isSent = false
  onReportSubmit = this.hook<[record: ReviewerAttributes]>('report-submit')

  #status = this.attached<HTMLSelectElement>('statusNode')
  #notes = this.attached<HTMLTextAreaElement>('notesNode')
  #severity = this.attached<HTMLSelectElement>('severityNode')
  #reportedBy = this.attached<HTMLInputElement>('reportedByNode')
  /** From the first word on, until it has arrived or is given up. */
  #page = this.own(new PageKeeper())

  constructor(private options: FormOptions) {
    super({ template, texts: options, baseClass: 'vqs-feature-info-window' })
    const { nls, title, layerName, includeReportedBy } = options
    const list = title === nls.select ? 'selectReviewStatus' : 'drawReviewStatus'
    for (const [key, text] of Object.entries(nls)) if (key.includes(list)) this.#status.add(new Option(text))
    this.attached('layerNode').textContent = layerName
    this.attached('reportedByRow').hidden = includeReportedBy === 'logon' || includeReportedBy === 'default'
    this.#reportedBy.required = includeReportedBy === 'user'
    const { REVIEWED: lifecycleStatus } = ReviewerLifecycle
    Object.assign(this.reviewerAttributes, { resourceName: layerName, severity: 5, lifecycleStatus })
    this.listen(this.domNode, 'submit', (event) => {
      event.preventDefault()
      this.#submit()
    })
    this.listen(this.domNode, 'input', () => this.#page.keep())
    // What was drawn for it took work, too.
    this.#page.keep(title === nls.draw)
  }

  focus(): void {
    this.#status.focus({ preventScroll: true })
  }

  /** Marks what is missing, and goes there. */
  isFormValid(): boolean {
    const fields = [this.#status, this.#notes, this.#reportedBy]
    for (const field of fields) {
      if (field !== this.#status) field.value = field.value.trim()
      const isMissing = field.required && !field.value.trim()
      field.classList.toggle('vqs-input-err', isMissing)
      field.ariaInvalid = isMissing ? 'true' : null
    }
    const missing = fields.find(({ ariaInvalid }) => ariaInvalid)
    missing?.focus()
    return !missing
  }

  #submit(): void {
    if (!this.isFormValid()) return
    const record = this.reviewerAttributes
    record.notes = this.#notes.value
    record.reviewStatus = this.#status.value
    record.severity = this.#severity.value
    record.reviewTechnician = this.#reporter() || null
    this.#page.keep()
    this.onReportSubmit(record)
  }

  /** Nobody who isn't signed in has a name to give. */
  #reporter(): string | undefined {
    const { includeReportedBy, defaultUserName, portalUrl } = this.options
    if (includeReportedBy === 'default') return defaultUserName
    if (includeReportedBy !== 'logon') return this.#reportedBy.value
    return tokenUtils.getPortalCredential(portalUrlUtils.getStandardPortalUrl(portalUrl))?.userId
  }
}
