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

/** The maximum length of a message. Names in it can be as long as a request. */
const longestMessage = 1000

export function messageOf(type: 'Informative' | 'Warning' | 'Error', text: string): Message {
  // A substring would keep the whole text in memory.
  const description =
    text.length > longestMessage ? structuredClone(`${text.slice(0, longestMessage)}…`) : text
  return { type: `corvaneJobMessageType${type}`, description }
}

type State = 'Submitted' | 'Executing' | 'Succeeded' | 'Failed' | 'Cancelling' | 'Cancelled' | 'TimedOut'

export type Results = Record<string, unknown>

/** A run of a task that no open request waits for. */
export interface Job {
  id: string
  /** The names of the service and the task. */
  task: string
  state: State
  messages: Message[]
  results?: Results
  /** Milliseconds since 1970 UTC; 0 while it runs. */
  ended: number
}

/** A job that this process runs. */
export interface OwnJob extends Job {
  /** The length of its results in characters. */
  size: number
  /** Who submitted the job. */
  visitor?: string
  stopper: AbortController
}

type Work = (job: OwnJob, begin: () => void) => Promise<Results>

/** What other processes can read about a job. `data` contains its results. */
export type Notice = Omit<Job, 'results'> & { data: Buffer }

export interface Limits {
  /** The maximum number of stored jobs, including running ones. */
  jobs: number
  /** Characters of all results together. Files are stored elsewhere. */
  size: number
  /** How long finished jobs are stored, in milliseconds. */
  age: number
  /** How long a job may run, in milliseconds. Waiting in the queue doesn't count. */
  time: number
}

/**
 * In milliseconds: how soon a job reports news to other processes, how often it reports that it's still running, and
 * how long they wait for such a report.
 */
const [interval, sign, patience] = [300, 5000, 30_000]

/** Submitted jobs. Finished ones are deleted when they are old or there's no more room; running ones stay. */
export default class Jobs {
  #jobs = new Map<string, OwnJob>()
  #reports = new Set<Promise<void>>()
  #isClosing = false

  /** Processes share their jobs on the board. A single process doesn't need one. */
  constructor(
    private limits: Limits,
    private board?: TableStore<Notice>,
  ) {}

  /** `work` reports when it begins. Until then, the job waits for its turn. */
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

  /** Cancels a job, and returns it in its current state. It may end right after that. */
  async cancel(job: Job): Promise<Job> {
    if (job.ended) return job
    const cancelled: Job = { ...job, state: 'Cancelling' }
    const own = this.#jobs.get(job.id)
    if (own) this.#stop(own)
    await this.board?.put({ [`${job.id}/cancel`]: noticeOf(cancelled) })
    return cancelled
  }

  /** Nothing may keep running after the services have closed. */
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

  /** Continues until other processes know how the job has ended, even if the database is unavailable for a while. */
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
        if (isEnd) console.error(`The result of the job ${job.task} can't be reported yet:`, error)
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
      // Don't wait for tasks that don't stop by themselves.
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
      // Remaining listeners would keep the task's input in memory.
      job.stopper.abort()
      this.#forget()
    }
  }

  #forget() {
    const { age, size: most, jobs } = this.limits
    const ended = [...this.#jobs.values()].filter((job) => job.ended).sort((a, b) => a.ended - b.ended)
    const isOld = (job: Job) => Date.now() - job.ended > age
    for (const { id } of ended.filter(isOld)) this.#jobs.delete(id)
    // Jobs without results take up room, too.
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
