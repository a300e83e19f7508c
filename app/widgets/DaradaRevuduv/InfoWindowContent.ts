import type Graphic from 'corvane/graphic'
import type { KeptReport } from 'corvane/tasks/vettra/deliverReport'
import ReviewerAttributes from 'corvane/tasks/vettra/ReviewerAttributes'
import ReviewerLifecycle from 'corvane/tasks/vettra/ReviewerLifecycle'
import keepWork, { type Kept } from 'corvane/unsaved/keepWork'
import { withoutQuery } from 'corvane/urlUtils'
import portalUrlUtils from 'kesto/portalUrlUtils'
import tokenUtils from 'kesto/tokenUtils'
import Control from 'toolkit/Control'
import type texts from './nls/strings.json'
import type ReportConfig from './ReportConfig'

export interface FormOptions extends Pick<ReportConfig, 'includeReportedBy' | 'defaultUserName' | 'vqsUrl'> {
  nls: typeof texts
  /** The tab that it belongs to; each has errors of its own to choose from. */
  title: string
  portalUrl: string
  layerName: string
  sessionId: number
  /** The feature that is wrong, or what was drawn. */
  graphic: Graphic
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
  <label class="dynamicRow" data-attach-point="reportedByRow"><span>\${nls.reportedByLabel}</span>
    <input class="kesto-input vqs-infowindow-input" name="reviewTechnician" autocomplete="name" dir="auto" data-attach-point="reportedByNode">
  </label>
  <div class="vqs-buttons"><button type="submit" class="kesto-btn">\${nls.reportButton}</button></div>
</form>`

/** What somebody says of an error: it stands in the map's pop-up window, at the place. */
export default class InfoWindowContent extends Control<{ 'report-submit': [ReviewerAttributes]; left: [] }> {
  reviewerAttributes = new ReviewerAttributes()
  /** On its way: what was typed is needed again if it doesn't arrive. */
  isSent = false
  /** A try that failed may have arrived all the same. */
  isUnsure = false
  /** Whoever wrote it has signed out: it waits for them, and nobody else gets to see it. */
  isLeft = false
  onReportSubmit = this.hook<[record: ReviewerAttributes]>('report-submit')

  #status = this.attached<HTMLSelectElement>('statusNode')
  #notes = this.attached<HTMLTextAreaElement>('notesNode')
  #severity = this.attached<HTMLSelectElement>('severityNode')
  #reportedBy = this.attached<HTMLInputElement>('reportedByNode')
  /** From the first word on, until it has arrived or is given up. */
  #kept: Kept | null = null
  /** Who was signed in when it was written or, later, sent. */
  #userId: string | undefined

  constructor(private options: FormOptions) {
    super({ template, texts: options, baseClass: 'vqs-feature-info-window' })
    const { nls, title, layerName, includeReportedBy, sessionId } = options
    const list = title === nls.select ? 'selectReviewStatus' : 'drawReviewStatus'
    for (const [key, text] of Object.entries(nls))
      if (key.includes(list)) this.#status.add(new Option(text, text))
    this.attached('layerNode').textContent = layerName
    this.attached('reportedByRow').hidden = includeReportedBy === 'logon' || includeReportedBy === 'default'
    this.#reportedBy.required = includeReportedBy === 'user'
    const { REVIEWED: lifecycleStatus } = ReviewerLifecycle
    const said = { resourceName: layerName, severity: 5, lifecycleStatus, sessionId }
    Object.assign(this.reviewerAttributes, said)
    this.listen(this.domNode, 'submit', (event) => {
      event.preventDefault()
      this.#submit()
    })
    this.listen(this.domNode, 'input', () => this.#keep())
    // What was drawn for it took work, too.
    if (title === nls.draw) this.#keep()
  }

  /** As it can be sent, also from another page. */
  get report(): Omit<KeptReport, 'user' | 'address'> {
    const { graphic, title, nls } = this.options
    return {
      kind: 'report',
      attributes: JSON.parse(this.#read().toJSON()),
      graphic: graphic.toJson(),
      isFeature: title === nls.select,
      isUnsure: this.isUnsure || this.isSent,
      isDraft: !this.isUnsure && !this.isSent,
    }
  }

  override destroy(): void {
    if (!this.isLeft) this.#kept?.remove()
    super.destroy()
  }

  /** The service has it: it waits for nobody any more. */
  arrived(): void {
    this.#kept?.remove()
    this.destroy()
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
    if (!this.isFormValid() || !this.#keep().maySend()) return
    this.#userId = this.#findUser()
    this.onReportSubmit(this.#read())
  }

  #keep(): Kept {
    if (!this.#kept) this.#userId = this.#findUser()
    this.#kept ??= keepWork<KeptReport>({
      address: withoutQuery(this.options.vqsUrl!),
      read: () => this.report,
      letGo: () => {
        this.isLeft = true
        this.emit('left')
      },
    })
    return this.#kept
  }

  #read(): ReviewerAttributes {
    const record = this.reviewerAttributes
    record.notes = this.#notes.value.trim()
    record.reviewStatus = this.#status.value
    record.severity = this.#severity.value
    record.reviewTechnician = this.#reporter() || null
    return record
  }

  /** Nobody who isn't signed in has a name to give. */
  #reporter(): string | undefined {
    const { includeReportedBy, defaultUserName } = this.options
    if (includeReportedBy === 'default') return defaultUserName
    return includeReportedBy === 'logon' ? this.#userId : this.#reportedBy.value.trim()
  }

  #findUser(): string | undefined {
    const url = portalUrlUtils.getStandardPortalUrl(this.options.portalUrl)
    return tokenUtils.getPortalCredential(url)?.userId
  }
}
