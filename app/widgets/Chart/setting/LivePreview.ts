import type Query from 'corvane/tasks/query'
import type { ChartKind } from 'kesto/controls/Chart'
import { localizeNumber } from 'kesto/utils/texts'
import Control from 'toolkit/Control'
import { type ChartTask, fieldsOf } from '../ChartConfig'
import Preview from '../Preview'
import readFeatures, { type FeatureResult } from '../readFeatures'
import type { LayerDefinition } from '../ValueFormatter'
import { findMissingSetting } from './entries'
import type texts from './nls/strings.json'

const template = `
<section aria-label="\${preview}">
  <p class="hint" role="status" data-attach-point="hintNode"></p>
  <div class="drawing" data-attach-point="drawingNode"></div>
  <p class="part" data-attach-point="incompleteNode" hidden></p>
</section>`

/** This many records show what the chart looks like. Reading more would take too long while trying out settings. */
const maxRecords = 10_000

interface PreviewResult extends FeatureResult {
  /** The number of all matching records. */
  total: number
}

/** Draws a chart while it is being set up, or says what is still missing. */
export default class LivePreview extends Control {
  private hintNode = this.attached('hintNode')
  private drawingNode = this.attached('drawingNode')
  private incompleteNode = this.attached('incompleteNode')
  private preview: Preview
  /** The last result, and the query that it is for. */
  private lastResult: { key: string; result: PreviewResult } | null = null

  constructor(private nls: typeof texts) {
    super({ template, texts: nls, baseClass: 'live-preview' })
    this.preview = this.own(new Preview({ nls, maxPreviewFeaturesCount: maxRecords })).placeAt(
      this.drawingNode,
    )
  }

  /** Draws the chart. Shows the given chart type first, or else the one that was shown before. */
  show(config: ChartTask, layerDefinition: LayerDefinition, kind = this.preview.currentKind): void {
    const missing = findMissingSetting(config)
    this.hintNode.hidden = !missing
    this.hintNode.textContent = missing ? this.nls[missing] : ''
    if (missing) {
      this.clear()
      return
    }
    const query = { where: config.filter?.expr || '1=1', outFields: fieldsOf(config), returnGeometry: false }
    const key = JSON.stringify([config.url, query])
    void this.load(
      (signal) =>
        this.lastResult?.key === key ? this.lastResult.result : this.loadFeatures(config.url, query, signal),
      (result) => {
        this.lastResult = { key, result }
        this.draw(config, layerDefinition, result, kind)
      },
      this.drawingNode,
    )
  }

  clear(): void {
    this.stopLoading(this.drawingNode)
    this.clearChart()
  }

  private clearChart(): void {
    this.preview.clear()
    this.incompleteNode.hidden = true
  }

  private async loadFeatures(
    url: string,
    query: Partial<Query>,
    signal: AbortSignal,
  ): Promise<PreviewResult> {
    this.clearChart()
    let total = 0
    const setTotal = (count: number) => {
      total = count
    }
    try {
      const result = await readFeatures(url, query, { signal, setTotal }, maxRecords)
      return { ...result, total: Math.max(total, result.features.length) }
    } catch (cause) {
      throw new Error(this.nls.queryError, { cause })
    }
  }

  private draw(
    config: ChartTask,
    layerDefinition: LayerDefinition,
    { total, ...featureSet }: PreviewResult,
    initialKind?: ChartKind,
  ): void {
    this.preview.createCharts({ config, layerDefinition, featureSet, initialKind })
    this.incompleteNode.hidden = total <= maxRecords
    this.incompleteNode.textContent = this.nls.firstRecords
      .replace('${count}', localizeNumber(maxRecords)!)
      .replace('${total}', localizeNumber(total)!)
  }
}
