import Thread from '../thread/Thread'
import type { Answer, Question } from './solveRoute'

/** The street network in a thread of its own. */
export default class Router extends Thread {
  constructor() {
    super('router', new URL('./answers.ts', import.meta.url))
  }

  solve(question: Question): Promise<Answer> {
    return this.call(['solve'], [question])
  }
}
