import { randomBytes } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import faultOf from '../database/faultOf'
import { isNotWritable, notWritable } from '../FolderNotWritable'
import writeAnswer from '../requests/writeAnswer'
import ServiceFault from '../ServiceFault'
import heaviestFirst from '../stores/heaviestFirst'
import type TableStore from '../stores/TableStore'

export interface Message {
  type: `corvaneJobMessageType${'Informative' | 'Warning' | 'Error'}`
  description: string
}

/** Letters of a message: names in it may be as long as a request. */
const longestMessage = 1000

export function messageOf(type: 'Informative' | 'Warning' | 'Error', text: string): Message {
  // A mere part of a text keeps the whole of it in memory.
  const description =
    text.length > longestMessage ? structuredClone(`${text.slice(0, longestMessage)}…`) : text
  return { type: `corvaneJobMessageType${type}`, description }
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
  /** Milliseconds since 1970 UTC; 0 while it runs. */
  ended: number
}

/** A job of this process. */
export interface OwnJob extends Job {
  /** Characters of its results. */
  size: number
  /** Who has submitted it. */
  visitor?: string
  stopper: AbortController
}

type Work = (job: OwnJob, begin: () => void) => Promise<Results>

/** What other processes read of a job: its results are the data. */
export type Notice = Omit<Job, 'results'> & { data: Buffer }

export interface Limits {
  /** Jobs that are remembered, those that run included. */
  jobs: number
  /** Characters of all results together; files are kept elsewhere. */
  size: number
  /** Milliseconds for which an ended job is remembered. */
  age: number
  /** Milliseconds that a job may take once its turn has come. */
  time: number
}

/**
 * In milliseconds: how soon a job tells other processes what is new, how often it says that it still runs, and how
 * long they believe it.
 */
const [interval, sign, patience] = [300, 5000, 30_000]

/** What was submitted, from then on until it's forgotten: old jobs go first, running ones stay. */
export default class Jobs {
  #jobs = new Map<string, OwnJob>()
  #reports = new Set<Promise<void>>()
  #isClosing = false

  /** On the board, processes tell each other of their jobs; one that is alone needs none. */
  constructor(
    private limits: Limits,
    private board?: TableStore<Notice>,
  ) {}

  /** The work tells when it begins: until then the job waits for its turn. */
  async submit(task: string, work: Work, visitor?: string): Promise<OwnJob> {
    this.#forget()
    if (this.#jobs.size >= this.limits.jobs)
      throw new ServiceFault(503, 'Too many jobs are running. Try again in a while.')
    const id = randomBytes(16).toString('hex')
    const job: OwnJob = {
      id,
      task,
      state: 'Submitted',
      messages: [],
      size: 0,
      ended: 0,
      visitor,
      stopper: new AbortController(),
    }
    await this.board?.put({ [id]: noticeOf(job) })
    this.#jobs.set(id, job)
    const end = this.#follow(job, work)
    if (this.board) {
      const report = this.#report(job, end, this.board).finally(() => this.#reports.delete(report))
      this.#reports.add(report)
    }
    return job
  }

  async find(id: string, task?: string): Promise<Job> {
    this.#forget()
    const job = this.board ? await read(this.board, id) : this.#jobs.get(id)
    if (!job || (task !== undefined && job.task !== task))
      throw new ServiceFault(404, 'There is no such job.')
    return job
  }

  /** Answers the job as it is then: its end may follow at once. */
  async cancel(job: Job): Promise<Job> {
    if (job.ended) return job
    const cancelled: Job = { ...job, state: 'Cancelling' }
    const own = this.#jobs.get(job.id)
    if (own) this.#stop(own)
    await this.board?.put({ [`${job.id}/cancel`]: noticeOf(cancelled) })
    return cancelled
  }

  /** Nothing runs on after the services' end. */
  async close() {
    this.#isClosing = true
    for (const job of this.#jobs.values()) this.#stop(job)
    await Promise.all(this.#reports)
  }

  #stop(job: OwnJob) {
    if (job.ended) return
    job.state = 'Cancelling'
    job.stopper.abort(new ServiceFault(400, 'The job was canceled.'))
  }

  /** Goes on until the others know how the job has ended, even if the database is away for a while. */
  async #report(job: OwnJob, end: Promise<void>, board: TableStore<Notice>) {
    let told = { news: '', at: 0 }
    for (;;) {
      const isEnd = !!job.ended
      try {
        if (!isEnd && (await board.get(`${job.id}/cancel`))) this.#stop(job)
        const news = `${job.state} ${job.messages.length}`
        if (isEnd || news !== told.news || performance.now() - told.at > sign) {
          await board.put({ [job.id]: noticeOf(job) })
          told = { news, at: performance.now() }
        }
        if (isEnd) break
      } catch (error) {
        if (this.#isClosing) return
        if (isEnd) console.error(`The end of the job ${job.task} can't be told yet:`, error)
      }
      const pause = wait(isEnd ? sign : interval, undefined, { ref: false })
      await (isEnd ? pause : Promise.race([pause, end]))
    }
    this.#jobs.delete(job.id)
  }

  async #follow(job: OwnJob, work: Work) {
    const { signal } = job.stopper
    let timer: NodeJS.Timeout | undefined
    const begin = () => {
      if (job.state !== 'Submitted') return
      job.state = 'Executing'
      timer = setTimeout(() => {
        job.state = 'TimedOut'
        job.stopper.abort(new ServiceFault(504, 'The job took too long.'))
      }, this.limits.time)
    }
    const stopped = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
    try {
      // A task that doesn't stop by itself has nobody to answer to any more.
      const finish = async () => {
        const results = await work(job, begin)
        return { results, size: (await writeAnswer(results)).length }
      }
      Object.assign(job, await Promise.race([finish(), stopped]), { state: 'Succeeded' })
    } catch (error) {
      const fault = error instanceof ServiceFault ? error : faultOf(error)
      if (!fault) console.error(`The job ${job.task} failed:`, error)
      const texts = fault
        ? [fault.message, ...fault.details]
        : [isNotWritable(error) ? notWritable : 'The task failed.']
      job.messages.push(messageOf('Error', texts.join(' ')))
      if (!signal.aborted) job.state = 'Failed'
      else if (job.state === 'Cancelling') job.state = 'Cancelled'
    } finally {
      clearTimeout(timer)
      job.ended = Date.now()
      // Whoever still listens would hold on to what the task was given.
      job.stopper.abort()
      this.#forget()
    }
  }

  #forget() {
    const { age, size: most, jobs } = this.limits
    const ended = [...this.#jobs.values()].filter((job) => job.ended).sort((a, b) => a.ended - b.ended)
    const isOld = (job: Job) => Date.now() - job.ended > age
    for (const { id } of ended.filter(isOld)) this.#jobs.delete(id)
    // One without results takes a place, too.
    const kept = ended
      .filter((job) => !isOld(job))
      .map(({ id, size, visitor }) => ({ id, size: Math.max(size, most / jobs), visitor }))
    let size = kept.reduce((sum, job) => sum + job.size, 0)
    for (const job of heaviestFirst(kept)) {
      if (size <= most && this.#jobs.size < jobs) return
      this.#jobs.delete(job.id)
      size -= job.size
    }
  }
}

function noticeOf({ id, task, state, messages, ended, results }: Job): Notice {
  return { id, task, state, messages, ended, data: Buffer.from(results ? JSON.stringify(results) : '') }
}

async function read(board: TableStore<Notice>, id: string): Promise<Job | undefined> {
  const [notice, cancelled] = await Promise.all([board.get(id), board.get(`${id}/cancel`)])
  if (!notice) return
  const { data, age, ...job } = notice
  if (job.ended) return { ...job, results: data.length ? JSON.parse(String(data)) : undefined }
  if (age < patience) return cancelled ? { ...job, state: 'Cancelling' } : job
  const last = messageOf('Error', 'The process that ran this job has stopped. Submit the job again.')
  return { ...job, state: 'Failed', ended: Date.now(), messages: [...job.messages, last] }
}
