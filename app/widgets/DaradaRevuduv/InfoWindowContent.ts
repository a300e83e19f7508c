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
  /** The title of the form's tab. Each tab has its own list of errors. */
  title: string
  portalUrl: string
  layerName: string
  sessionId: number
  /** The feature with the error, or the shape that was drawn. */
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

/** The form to describe an error. It is in a pop-up at the error's location. */
export default class InfoWindowContent extends Control<{ 'report-submit': [ReviewerAttributes]; left: [] }> {
  reviewerAttributes = new ReviewerAttributes()
  /** Whether the report is being sent. If that fails, the form is needed again. */
  isSent = false
  /** Whether an attempt to send the report has failed. It may have reached the service anyway. */
  isUnsure = false
  /** Whether the author has signed out. The report is kept for them, and no one else gets to see it. */
  isLeft = false
  onReportSubmit = this.hook<[record: ReviewerAttributes]>('report-submit')

  #status = this.attached<HTMLSelectElement>('statusNode')
  #notes = this.attached<HTMLTextAreaElement>('notesNode')
  #severity = this.attached<HTMLSelectElement>('severityNode')
  #reportedBy = this.attached<HTMLInputElement>('reportedByNode')
  /** Keeps the report from the first input on, until it has been sent or is discarded. */
  #kept: Kept | null = null
  /** The user who was signed in when the report was written or, later, sent. */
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
    // Keep a drawn shape even before anything is entered.
    if (title === nls.draw) this.#keep()
  }

  /** The report as it can be sent, even by another page. */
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

  /** The service has the report, so it no longer has to be kept. */
  arrived(): void {
    this.#kept?.remove()
    this.destroy()
  }

  focus(): void {
    this.#status.focus({ preventScroll: true })
  }

  /** Marks missing fields, and moves the focus to the first one. */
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

  /** The name in the report. If it comes from the sign-in, it is missing for users who aren't signed in. */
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
