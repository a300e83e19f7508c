/*
 * Collects the stops, the number of vehicles and the start and end of the routes for the
 * `PlanRoutes` task. The end is optional, and its presence controls whether the user is asked
 * about returning to the start.
 */
import analysis from '../../nls/analysis'
import AnalysisTool from './AnalysisTool'
import CheckboxField from './fields/CheckboxField'
import NumbersField from './fields/NumbersField'
import TravelField from './fields/TravelField'

const texts = analysis.analysisTools.PlanRoutes
const { travel } = analysis.analysisTools.form
/**
 * Shared by the start and the end, which both take their layers from `featureLayers` and let the
 * user draw a point. `as const` keeps the literal types of the strings.
 */
const pointOptions = { from: 'featureLayers', drawType: 'point' } as const

/** Distributes stops among vehicles, and finds the best order for each of them. */
export default class PlanRoutes extends AnalysisTool {
  protected readonly task = 'PlanRoutes'
  protected readonly resultTitle = texts.result

  stops = this.addLayerField('stopsLayer', texts.stops)
  vehicles = this.add('routeCount', new NumbersField(texts.vehicles, { value: 1, max: 100, isInteger: true }))
  /**
   * A limit for each route: 3 vehicles with at most 50 stops each can serve 150 stops.
   */
  maxStops = this.add(
    'maxStopsPerRoute',
    new NumbersField(texts.most, { value: 200, max: 200, isInteger: true }),
  )
  start = this.addLayerField('startLayer', texts.start, pointOptions)
  _startPointDrawBtn = this.start.drawButton
  /**
   * Spreads the shared options first and then adds its own, which make the end optional and label
   * the empty choice.
   */
  end = this.addLayerField('endLayer', texts.end, {
    ...pointOptions,
    isOptional: true,
    emptyLabel: texts.noEnd,
  })
  _endPointDrawBtn = this.end.drawButton
  returnToStart = this.add('returnToStart', new CheckboxField(texts.returns, true))
  travelMode = this.add('travelMode', new TravelField(travel, this))

  protected override updateFields(): void {
    // A route with its own end has no need of the question, so the checkbox is shown only while
    // `end` has no value.
    this.returnToStart.isShown = !this.end.hasValue
  }
}
