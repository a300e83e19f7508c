import type Query from 'corvane/tasks/query'
import type { ChartKind } from 'kesto/controls/Chart'
import { localizeNumber } from 'kesto/utils/texts'
import Control from 'toolkit/Control'
import { type ChartTask, fieldsOf } from '../ChartConfig'
import type { LayerDefinition } from '../FieldTexts'
import Preview from '../Preview'
import readFeatures, { type Found } from '../readFeatures'
import { missingIn } from './entries'
import type texts from './nls/strings.json'

const template = `
<section aria-label="\${preview}">
  <p class="hint" role="status" data-attach-point="hintNode"></p>
  <div class="drawing" data-attach-point="drawingNode"></div>
  <p class="part" data-attach-point="partNode" hidden></p>
</section>`

/** This many records show what the chart looks like. Reading more would take too long while trying out settings. */
const most = 10_000

interface Known extends Found {
  /** The number of all matching records. */
  total: number
}

/** Draws a chart while it is being set up, or says what is still missing. */
export default class LivePreview extends Control {
  private hintNode = this.attached('hintNode')
  private drawingNode = this.attached('drawingNode')
  private partNode = this.attached('partNode')
  private preview: Preview
  /** The last result, and the query that it is for. */
  private read: { key: string; found: Known } | null = null

  constructor(private nls: typeof texts) {
    super({ template, texts: nls, baseClass: 'live-preview' })
    this.preview = this.own(new Preview({ nls, maxPreviewFeaturesCount: most })).placeAt(this.drawingNode)
  }

  /** Draws the chart. Shows the given chart type first, or else the one that was shown before. */
  show(config: ChartTask, layerDefinition: LayerDefinition, kind = this.preview.currentKind): void {
    const missing = missingIn(config)
    this.hintNode.hidden = !missing
    this.hintNode.textContent = missing ? this.nls[missing] : ''
    if (missing) {
      this.clear()
      return
    }
    const query = { where: config.filter?.expr || '1=1', outFields: fieldsOf(config), returnGeometry: false }
    const key = JSON.stringify([config.url, query])
    void this.load(
      (signal) => (this.read?.key === key ? this.read.found : this.ask(config.url, query, signal)),
      (found) => {
        this.read = { key, found }
        this.draw(config, layerDefinition, found, kind)
      },
      this.drawingNode,
    )
  }

  clear(): void {
    this.stopLoading(this.drawingNode)
    this.wipe()
  }

  private wipe(): void {
    this.preview.clear()
    this.partNode.hidden = true
  }

  private async ask(url: string, query: Partial<Query>, signal: AbortSignal): Promise<Known> {
    this.wipe()
    let total = 0
    const expect = (count: number) => {
      total = count
    }
    try {
      const found = await readFeatures(url, query, { signal, expect }, most)
      return { ...found, total: Math.max(total, found.features.length) }
    } catch (cause) {
      throw new Error(this.nls.queryError, { cause })
    }
  }

  private draw(
    config: ChartTask,
    layerDefinition: LayerDefinition,
    { total, ...featureSet }: Known,
    shownFirst?: ChartKind,
  ): void {
    this.preview.createCharts({ config, layerDefinition, featureSet, shownFirst })
    this.partNode.hidden = total <= most
    this.partNode.textContent = this.nls.firstRecords
      .replace('${count}', localizeNumber(most)!)
      .replace('${total}', localizeNumber(total)!)
  }
}
