import Thread from '../thread/Thread'
import type { CostQuestion, Reaches, ReachQuestion } from './analyses'
import type { Choice } from './chooseFacilities'
import type { Point } from './Network'
import type { Answer, Question } from './solveRoute'
import type { TravelOptions } from './Travel'

/** Runs the street network in a separate thread. */
export default class Router extends Thread {
  constructor() {
    super('router', new URL('./answers.ts', import.meta.url))
  }

  solve(question: Question): Promise<Answer> {
    return this.call(['solve'], [question])
  }

  measureWays(question: CostQuestion): Promise<Float64Array[]> {
    return this.call(['measureWays'], [question])
  }

  measureReach(question: ReachQuestion): Promise<Reaches> {
    return this.call(['measureReach'], [question])
  }

  chooseFacilities(choice: Choice): Promise<number[]> {
    return this.call(['chooseFacilities'], [choice])
  }

  connect(question: { pairs: [Point, Point][]; travelOptions: TravelOptions }): Promise<Answer[]> {
    return this.call(['connect'], [question])
  }
}
