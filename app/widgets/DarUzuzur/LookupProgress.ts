import type Graphic from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import showIncompleteNote from 'kesto/utils/showIncompleteNote'
import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import defaults from './config.json'
import type DarUzuzurConfig from './DarUzuzurConfig'
import type { EnrichLayer } from './DarUzuzurConfig'
import LayerQueryDetails from './layerQueryDetails'
import { columnFor } from './makeLayer'
import type texts from './nls/strings.json'
import showState from './showState'

const template = `
<li class="controls" tabindex="-1">
  <span data-attach-point="stateNode"></span>
  <span class="result-text" data-attach-point="textNode"></span>
  <p data-attach-point="incompleteNode" hidden></p>
</li>`

/** The progress of looking up the points in one layer, and the error if that fails. */
export default class LookupProgress extends Control<{ end: [] }> {
  private lookup: LayerQueryDetails | null = null
  private isRunning = false
  private errorNode: HTMLElement | null = null

  constructor(
    private layer: EnrichLayer,
    private config: DarUzuzurConfig,
    private nls: typeof texts,
  ) {
    super({ template })
    this.reset()
  }

  get state(): 'processing' | 'complete' | 'error' {
    if (this.isRunning || !this.lookup) return 'processing'
    return this.lookup.isComplete() ? 'complete' : 'error'
  }

  reset(): void {
    this.lookup = null
    this.isRunning = false
    this.show(0)
  }

  start(points: Graphic[], signal: AbortSignal): void {
    const { intersectField, valueIn, cacheNumber } = this.config
    const size = Number.parseInt(String(cacheNumber), 10)
    const batchSize = size >= 1 ? size : defaults.cacheNumber
    const columns = this.layer.fields.map((field) => columnFor(field, this.config))
    this.lookup = new LayerQueryDetails(this.layer, points, { batchSize, columns, intersectField, valueIn })
    void this.runLookup(this.lookup, points.length, signal)
  }

  private async runLookup(lookup: LayerQueryDetails, total: number, signal: AbortSignal): Promise<void> {
    this.isRunning = true
    this.show(total)
    let reason = ''
    try {
      await lookup.run(signal, () => this.show(total))
    } catch (error) {
      if (signal.aborted) return
      console.error(error)
      reason = (error as Error).message || loadingTexts.failed
    }
    if (signal.aborted) return
    this.isRunning = false
    this.show(total)
    if (reason) {
      const retryButton = make('button', '', { type: 'button', textContent: loadingTexts.tryAgain })
      retryButton.addEventListener('click', () => {
        void this.runLookup(lookup, total, signal)
        // The button that had the focus is gone.
        this.domNode.focus()
      })
      this.errorNode = make('div', 'kesto-state-error-text', { role: 'alert' })
      this.errorNode.append(make('p', '', { textContent: reason }), retryButton)
      this.domNode.append(this.errorNode)
    }
    this.emit('end')
  }

  private show(total: number): void {
    const { requestComplete = 0, numberOfHits = 0, hasAllAreas } = this.lookup ?? {}
    const counts = [requestComplete, total, numberOfHits].map((count) => numberFormat({}).format(count))
    const { recordsEnriched } = this.nls.results
    this.attached('textNode').textContent = substitute([...counts, this.layer.label], recordsEnriched)
    showIncompleteNote(this.attached('incompleteNode'), hasAllAreas)
    showState(this.attached('stateNode'), this.state, this.nls)
    this.errorNode?.remove()
  }
}
