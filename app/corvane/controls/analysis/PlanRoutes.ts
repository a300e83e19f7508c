import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import CheckField from './fields/CheckField'
import NumbersField from './fields/NumbersField'
import TravelField from './fields/TravelField'

const texts = analysis.analysisTools.PlanRoutes
const { travel } = analysis.analysisTools.form
const place = { from: 'featureLayers', draws: 'point' } as const

/** Distributes stops among vehicles, and finds the best order for each of them. */
export default class PlanRoutes extends AnalysisTool {
  protected readonly task = 'PlanRoutes'
  protected readonly resultTitle = texts.result

  stops = this.layer('stopsLayer', texts.stops)
  vehicles = this.add('routeCount', new NumbersField(texts.vehicles, { value: 1, max: 100, isWhole: true }))
  most = this.add('maxStopsPerRoute', new NumbersField(texts.most, { value: 200, max: 200, isWhole: true }))
  start = this.layer('startLayer', texts.start, place)
  _startPointDrawBtn = this.start.drawButton
  end = this.layer('endLayer', texts.end, { ...place, isOptional: true, nothing: texts.noEnd })
  _endPointDrawBtn = this.end.drawButton
  returns = this.add('returnToStart', new CheckField(texts.returns, true))
  travelMode = this.add('travelMode', new TravelField(travel, this))

  protected override adapt(): void {
    this.returns.isShown = !this.end.hasAnswer
  }
}
