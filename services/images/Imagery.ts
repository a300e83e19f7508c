import ServiceFault from '../ServiceFault'
import Thread from '../thread/Thread'
import type { Answers } from './answers'

/** The rasters in a thread of their own: a picture of a whole screen takes a moment. */
export default class Imagery extends Thread {
  constructor() {
    super('image services', new URL('./answers.ts', import.meta.url))
  }

  async ask<Name extends keyof Answers>(
    name: Name,
    ...parameters: Parameters<Answers[Name]>
  ): Promise<ReturnType<Answers[Name]>> {
    const answer = await this.call<ReturnType<Answers[Name]> | { fault: ServiceFault }>([name], parameters)
    if (answer && typeof answer === 'object' && 'fault' in answer)
      throw new ServiceFault(answer.fault.code, answer.fault.message)
    return answer as ReturnType<Answers[Name]>
  }
}
