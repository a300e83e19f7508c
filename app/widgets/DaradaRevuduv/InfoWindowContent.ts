import type Graphic from 'corvane/graphic'
import type { UnsavedReport } from 'corvane/tasks/vettra/deliverReport'
import ReviewerAttributes from 'corvane/tasks/vettra/ReviewerAttributes'
import ReviewerLifecycle from 'corvane/tasks/vettra/ReviewerLifecycle'
import trackWork, { type TrackedWork } from 'corvane/unsaved/trackWork'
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
export default class InfoWindowContent extends Control<{
  'report-submit': [ReviewerAttributes]
  'sign-out': []
}> {
  reviewerAttributes = new ReviewerAttributes()
  /** Whether the report is being sent. If that fails, the form is needed again. */
  isSending = false
  /** Whether sending has failed. The report may have reached the service anyway. */
  hasFailed = false
  /** Whether the author has signed out. The report is kept for them, and no one else gets to see it. */
  isSignedOut = false
  onReportSubmit = this.hook<[record: ReviewerAttributes]>('report-submit')

  #status = this.attached<HTMLSelectElement>('statusNode')
  #notes = this.attached<HTMLTextAreaElement>('notesNode')
  #severity = this.attached<HTMLSelectElement>('severityNode')
  #reportedBy = this.attached<HTMLInputElement>('reportedByNode')
  /** Keeps the report from the first input on, until it has been sent or is discarded. */
  #savedWork: TrackedWork | null = null
  /** The user who was signed in when the report was written or, later, sent. */
  #userId: string | undefined

  constructor(private options: FormOptions) {
    super({ template, texts: options, baseClass: 'vqs-feature-info-window' })
    const { nls, title, layerName, includeReportedBy, sessionId } = options
    const statusKey = title === nls.select ? 'selectReviewStatus' : 'drawReviewStatus'
    for (const [key, text] of Object.entries(nls))
      if (key.includes(statusKey)) this.#status.add(new Option(text, text))
    this.attached('layerNode').textContent = layerName
    this.attached('reportedByRow').hidden = includeReportedBy === 'logon' || includeReportedBy === 'default'
    this.#reportedBy.required = includeReportedBy === 'user'
    const { REVIEWED: lifecycleStatus } = ReviewerLifecycle
    const initial = { resourceName: layerName, severity: 5, lifecycleStatus, sessionId }
    Object.assign(this.reviewerAttributes, initial)
    this.listen(this.domNode, 'submit', (event) => {
      event.preventDefault()
      this.#submit()
    })
    this.listen(this.domNode, 'input', () => this.#saveWork())
    // Keep a drawn shape even before anything is entered.
    if (title === nls.draw) this.#saveWork()
  }

  /** The report as it can be sent, even by another page. */
  get report(): Omit<UnsavedReport, 'user' | 'address'> {
    const { graphic, title, nls } = this.options
    return {
      kind: 'report',
      attributes: JSON.parse(this.#readForm().toJSON()),
      graphic: graphic.toJson(),
      isFeature: title === nls.select,
      isUnsure: this.hasFailed || this.isSending,
      isDraft: !this.hasFailed && !this.isSending,
    }
  }

  override destroy(): void {
    if (!this.isSignedOut) this.#savedWork?.remove()
    super.destroy()
  }

  /** The service has the report, so it no longer has to be kept. */
  finish(): void {
    this.#savedWork?.remove()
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
    if (!this.isFormValid() || !this.#saveWork().canSend()) return
    this.#userId = this.#getUserId()
    this.onReportSubmit(this.#readForm())
  }

  #saveWork(): TrackedWork {
    if (!this.#savedWork) this.#userId = this.#getUserId()
    this.#savedWork ??= trackWork<UnsavedReport>({
      address: withoutQuery(this.options.vqsUrl!),
      read: () => this.report,
      release: () => {
        this.isSignedOut = true
        this.emit('sign-out')
      },
    })
    return this.#savedWork
  }

  #readForm(): ReviewerAttributes {
    const record = this.reviewerAttributes
    record.notes = this.#notes.value.trim()
    record.reviewStatus = this.#status.value
    record.severity = this.#severity.value
    record.reviewTechnician = this.#getReporterName() || null
    return record
  }

  /** The name in the report. If it comes from the sign-in, it is missing for users who aren't signed in. */
  #getReporterName(): string | undefined {
    const { includeReportedBy, defaultUserName } = this.options
    if (includeReportedBy === 'default') return defaultUserName
    return includeReportedBy === 'logon' ? this.#userId : this.#reportedBy.value.trim()
  }

  #getUserId(): string | undefined {
    const url = portalUrlUtils.getStandardPortalUrl(this.options.portalUrl)
    return tokenUtils.getPortalCredential(url)?.userId
  }
}
