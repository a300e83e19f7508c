import { randomBytes } from 'node:crypto'
import ServiceFault from '../ServiceFault'

export interface Message {
  type: `corvaneJobMessageType${'Informative' | 'Warning' | 'Error'}`
  description: string
}

type State = 'Submitted' | 'Executing' | 'Succeeded' | 'Failed' | 'Cancelling' | 'Cancelled' | 'TimedOut'

export type Results = Record<string, unknown>

/** A run of a task that nobody waits for with an open request. */
export interface Job {
  id: string
  /** The service's and the task's name. */
  task: string
  state: State
  messages: Message[]
  results?: Results
  /** Characters of its results. */
  size: number
  /** Milliseconds since 1970 UTC; 0 while it runs. */
  ended: number
  stopper: AbortController
}

export interface Limits {
  /** Jobs that are remembered, those that run included. */
  jobs: number
  /** Characters of all results together; files are kept elsewhere. */
  size: number
  /** Milliseconds for which an ended job is remembered. */
  age: number
  /** Milliseconds that a job may take, its waiting included. */
  time: number
}

/** What was submitted, from then on until it's forgotten: old jobs go first, running ones stay. */
export default class Jobs {
  #jobs = new Map<string, Job>()

  constructor(private limits: Limits) {}

  submit(task: string, work: (job: Job) => Promise<Results>): Job {
    this.#forget()
    if (this.#jobs.size >= this.limits.jobs)
      throw new ServiceFault(503, 'Too many jobs are under way. Try again in a while.')
    const id = randomBytes(16).toString('hex')
    const job: Job = {
      ...{ id, task, state: 'Submitted', messages: [], size: 0, ended: 0 },
      stopper: new AbortController(),
    }
    this.#jobs.set(id, job)
    void this.#follow(job, work)
    return job
  }

  find(id: string, task?: string): Job {
    this.#forget()
    const job = this.#jobs.get(id)
    if (!job || (task !== undefined && job.task !== task))
      throw new ServiceFault(404, 'There is no such job.')
    return job
  }

  cancel(job: Job) {
    if (job.ended) return
    job.state = 'Cancelling'
    job.stopper.abort(new ServiceFault(400, 'The job was cancelled.'))
  }

  /** Nothing runs on after the services' end. */
  close() {
    for (const job of this.#jobs.values()) this.cancel(job)
  }

  async #follow(job: Job, work: (job: Job) => Promise<Results>) {
    const { signal } = job.stopper
    const timer = setTimeout(() => {
      job.state = 'TimedOut'
      job.stopper.abort(new ServiceFault(504, 'The job took too long.'))
    }, this.limits.time)
    const stopped = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
    try {
      // A task that doesn't stop by itself has nobody to answer to any more.
      const results = await Promise.race([work(job), stopped])
      job.size = JSON.stringify(results).length
      job.results = results
      job.state = 'Succeeded'
    } catch (error) {
      const isFault = error instanceof ServiceFault
      if (!isFault) console.error(`The job ${job.task} failed:`, error)
      const texts = isFault ? [error.message, ...error.details] : ['The task failed.']
      job.messages.push({ type: 'corvaneJobMessageTypeError', description: texts.join(' ') })
      if (!signal.aborted) job.state = 'Failed'
      else if (job.state === 'Cancelling') job.state = 'Cancelled'
    } finally {
      clearTimeout(timer)
      job.ended = Date.now()
      this.#forget()
    }
  }

  #forget() {
    const ended = [...this.#jobs.values()].filter((job) => job.ended).sort((a, b) => a.ended - b.ended)
    let size = ended.reduce((sum, job) => sum + job.size, 0)
    for (const job of ended) {
      const isOld = Date.now() - job.ended > this.limits.age
      if (!isOld && size <= this.limits.size && this.#jobs.size < this.limits.jobs) return
      this.#jobs.delete(job.id)
      size -= job.size
    }
  }
}
