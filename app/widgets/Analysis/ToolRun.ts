import type { JobEvents } from 'corvane/controls/analysis/AnalysisJob'
import type AnalysisTool from 'corvane/controls/analysis/AnalysisTool'
import JobInfo from 'corvane/tasks/JobInfo'
import Message from 'kesto/controls/Message'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type { ToolSetting } from './AnalysisConfig'
import ResultList from './ResultList'
import type { JobResult } from './results'
import type Widget from './Widget'

/** A tool's form. Configurations can specify a third-party form, which may lack some of the methods. */
export type ToolForm = Omit<AnalysisTool, OptionalMethod> & Partial<Pick<AnalysisTool, OptionalMethod>>
type OptionalMethod = 'cancel' | 'clear' | 'showGraphics' | 'stopDrawing'

type MessageKind = 'failed' | 'success'

const failureStatuses = [
  JobInfo.STATUS_FAILED,
  JobInfo.STATUS_CANCELLED,
  JobInfo.STATUS_DELETED,
  JobInfo.STATUS_TIMED_OUT,
] as string[]

const template = `
<section class="tool-run">
  <h3 data-attach-point="titleNode"></h3>
  <div class="messages" role="status" data-attach-point="messageSection"></div>
</section>`

/**
 * An opened tool, with the messages and results of its jobs. A job can outlive the form: if the user opens another
 * tool, the results still appear, according to the settings that the job was started with.
 */
export default class ToolRun extends Control {
  isRunning = false
  messageSection = this.attached('messageSection')
  #results: ResultList
  #isFormClosed = false

  constructor(
    readonly widget: Widget,
    readonly setting: ToolSetting,
    readonly control: ToolForm,
  ) {
    super({ template })
    this.attached('titleNode').textContent = stripHTML(setting.toolLabel)
    this.own(control)
    this.#results = this.own(new ResultList(widget, setting)).placeAt(this)
    this._bindAnalysisEvents()
  }

  /** Destroys the form, and also the run if it has no running job, results, or messages. */
  closeForm(): void {
    this.#isFormClosed = true
    this.control.destroy()
    if (!this.isRunning && this.#results.isEmpty && !this.messageSection.childElementCount) this.destroy()
  }

  /** Cancels the job, because no one is waiting for it anymore. */
  override destroy(): void {
    if (this.isRunning) this.control.cancel?.().catch((error) => console.warn(error))
    super.destroy()
  }

  _bindAnalysisEvents(): void {
    const { control } = this
    this.own(control.on('start', () => this._onJobStart()))
    this.own(control.on('job-submit', (parameters) => this._onJobSubmitted(parameters)))
    this.own(control.on('job-cancel', () => this._onJobCancelled()))
    this.own(control.on('job-fail', (failure) => this._onJobFailed(failure)))
    this.own(control.on('job-success', () => this._onJobSucceed()))
    this.own(control.on('job-status', (status) => this._onJobStatusChange(status)))
    this.own(control.on('job-result', (result) => this.#results._onJobResultData(result as JobResult)))
  }

  _onJobStart(): void {
    this.isRunning = true
    this._clearMessageLogs()
    this.#showProgress()
    this.widget.showRun(this)
  }

  _onJobSubmitted({ OutputName }: { OutputName?: string }): void {
    const { nls } = this.widget
    this.#results.output = OutputName ? JSON.parse(OutputName) : null
    this._appendMessage(`${this.widget.titleOf(this.setting)} ${nls.jobSubmitted}`)
    this.#showProgress()
  }

  _onJobStatusChange({ jobStatus, message }: JobEvents['job-status']): void {
    const hasFailed = failureStatuses.includes(jobStatus)
    if (jobStatus === JobInfo.STATUS_EXECUTING) this._appendExecutingMessage()
    else if (hasFailed || jobStatus === JobInfo.STATUS_SUCCEEDED) {
      this._onJobDone()
      this.#appendMessageOnce(message, hasFailed ? 'failed' : undefined)
    }
  }

  _onJobCancelled(): void {
    this._onJobDone()
    this._appendMessage(this.widget.nls.jobStopped)
  }

  /** If the user can fix the problem, returns to the form, which is still filled in. */
  _onJobFailed({ type, message, analysisReport }: JobEvents['job-fail']): void {
    const { widget, control } = this
    this._onJobDone()
    if (type === 'warning' && !this.#isFormClosed) {
      this._clearMessageLogs()
      control.set('disableRunAnalysis', false)
      widget.showForm()
      new Message({ text: message })
      return
    }
    const reason = stripHTML(analysisReport || message || '')
    this._appendMessage([widget.nls.jobFailed, reason].filter(Boolean).join(': '), 'failed')
  }

  _onJobSucceed(): void {
    this._onJobDone()
    this._appendMessage(this.widget.nls.jobSuccess, 'success')
    if (this.setting.controlID.includes('ExtractData')) this.#results._onExtracted()
  }

  _onJobDone(): void {
    this.isRunning = false
    for (const line of this.messageSection.querySelectorAll('.waiting, .job-executing')) line.remove()
  }

  _appendExecutingMessage(): void {
    const { messageSection, setting, control, widget } = this
    messageSection.querySelector('.waiting')?.remove()
    if (messageSection.querySelector('.job-executing')) return
    const line = this.#showProgress('job-executing', widget.nls.executing)
    const usesTravelModes = setting.controlID.includes('EnrichLayer') && control.enableTravelModes
    if (setting.cannotCancel || usesTravelModes || !control.cancel) return
    const button = make('button', 'kesto-btn kesto-btn-vacation job-cancel', {
      type: 'button',
      textContent: widget.nls.cancelJob,
    })
    button.onclick = () => this._cancelTask(button)
    line.append(button)
  }

  async _cancelTask(button: HTMLButtonElement): Promise<void> {
    button.disabled = true
    try {
      await this.control.cancel?.()
    } catch (error) {
      this.#appendMessageOnce((error as Error).message, 'failed')
      button.disabled = false
    }
  }

  #appendMessageOnce(text = '', kind?: MessageKind): void {
    const isShown = [...this.messageSection.children].some(({ textContent }) => textContent === text)
    if (text && !isShown) this._appendMessage(stripHTML(text), kind)
  }

  _appendMessage(text: string, kind?: MessageKind): void {
    this.messageSection.append(make('p', `job-message ${kind ?? ''}`, { textContent: text }))
  }

  _clearMessageLogs(): void {
    this.messageSection.replaceChildren()
  }

  /** Shows a progress line in place of the previous one. */
  #showProgress(className = 'waiting', text = ''): HTMLElement {
    this.messageSection.querySelector('.waiting')?.remove()
    const line = make('p', `job-message ${className}`, { textContent: text })
    line.prepend(make('span', 'kesto-loading job-running-icon'))
    this.messageSection.append(line)
    return line
  }
}
