import { randomBytes } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import faultOf from '../database/faultOf'
import { isNotWritable, notWritableMessage } from '../FolderNotWritable'
import writeJson from '../requests/writeJson'
import ServiceFault from '../ServiceFault'
import heaviestFirst from '../stores/heaviestFirst'
import type TableStore from '../stores/TableStore'

export interface Message {
  type: `corvaneJobMessageType${'Informative' | 'Warning' | 'Error'}`
  description: string
}

/** The maximum length of a message. Names in it can be as long as a request. */
const maxMessageLength = 1000

export function createMessage(type: 'Informative' | 'Warning' | 'Error', text: string): Message {
  // A substring would keep the whole text in memory.
  const description =
    text.length > maxMessageLength ? structuredClone(`${text.slice(0, maxMessageLength)}…`) : text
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
export interface LocalJob extends Job {
  /** The length of its results in characters. */
  size: number
  /** Who submitted the job. */
  visitor?: string
  controller: AbortController
}

type RunTask = (job: LocalJob, begin: () => void) => Promise<Results>

/** What other processes can read about a job. `data` contains its results. */
export type JobRecord = Omit<Job, 'results'> & { data: Buffer }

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
const [reportInterval, heartbeatInterval, heartbeatTimeout] = [300, 5000, 30_000]

/** Submitted jobs. Finished ones are deleted when they are old or there's no more room; running ones stay. */
export default class Jobs {
  #jobs = new Map<string, LocalJob>()
  #reports = new Set<Promise<void>>()
  #isClosing = false

  /** Processes share their jobs in `sharedJobs`. A single process doesn't need it. */
  constructor(
    private limits: Limits,
    private sharedJobs?: TableStore<JobRecord>,
  ) {}

  /** `runTask` reports when it begins. Until then, the job waits for its turn. */
  async submit(task: string, runTask: RunTask, visitor?: string): Promise<LocalJob> {
    this.#deleteOldJobs()
    if (this.#jobs.size >= this.limits.jobs)
      throw new ServiceFault(503, 'Too many jobs are running. Try again in a while.')
    const id = randomBytes(16).toString('hex')
    const job: LocalJob = {
      id,
      task,
      state: 'Submitted',
      messages: [],
      size: 0,
      ended: 0,
      visitor,
      controller: new AbortController(),
    }
    await this.sharedJobs?.put({ [id]: toRecord(job) })
    this.#jobs.set(id, job)
    const completion = this.#run(job, runTask)
    if (this.sharedJobs) {
      const report = this.#shareProgress(job, completion, this.sharedJobs).finally(() =>
        this.#reports.delete(report),
      )
      this.#reports.add(report)
    }
    return job
  }

  async find(id: string, task?: string): Promise<Job> {
    this.#deleteOldJobs()
    const job = this.sharedJobs ? await readJob(this.sharedJobs, id) : this.#jobs.get(id)
    if (!job || (task !== undefined && job.task !== task))
      throw new ServiceFault(404, 'There is no such job.')
    return job
  }

  /** Cancels a job, and returns it in its current state. It may end right after that. */
  async cancel(job: Job): Promise<Job> {
    if (job.ended) return job
    const canceled: Job = { ...job, state: 'Cancelling' }
    const localJob = this.#jobs.get(job.id)
    if (localJob) this.#stop(localJob)
    await this.sharedJobs?.put({ [`${job.id}/cancel`]: toRecord(canceled) })
    return canceled
  }

  /** Nothing may keep running after the services have closed. */
  async close() {
    this.#isClosing = true
    for (const job of this.#jobs.values()) this.#stop(job)
    await Promise.all(this.#reports)
  }

  #stop(job: LocalJob) {
    if (job.ended) return
    job.state = 'Cancelling'
    job.controller.abort(new ServiceFault(400, 'The job was canceled.'))
  }

  /** Continues until other processes know how the job has ended, even if the database is unavailable for a while. */
  async #shareProgress(job: LocalJob, completion: Promise<void>, sharedJobs: TableStore<JobRecord>) {
    let lastReport = { status: '', at: 0 }
    for (;;) {
      const hasEnded = !!job.ended
      try {
        if (!hasEnded && (await sharedJobs.get(`${job.id}/cancel`))) this.#stop(job)
        const status = `${job.state} ${job.messages.length}`
        if (
          hasEnded ||
          status !== lastReport.status ||
          performance.now() - lastReport.at > heartbeatInterval
        ) {
          await sharedJobs.put({ [job.id]: toRecord(job) })
          lastReport = { status, at: performance.now() }
        }
        if (hasEnded) break
      } catch (error) {
        if (this.#isClosing) return
        if (hasEnded) console.error(`The result of the job ${job.task} can't be reported yet:`, error)
      }
      const delay = wait(hasEnded ? heartbeatInterval : reportInterval, undefined, { ref: false })
      await (hasEnded ? delay : Promise.race([delay, completion]))
    }
    this.#jobs.delete(job.id)
  }

  async #run(job: LocalJob, runTask: RunTask) {
    const { signal } = job.controller
    let timer: NodeJS.Timeout | undefined
    const begin = () => {
      if (job.state !== 'Submitted') return
      job.state = 'Executing'
      timer = setTimeout(() => {
        job.state = 'TimedOut'
        job.controller.abort(new ServiceFault(504, 'The job took too long.'))
      }, this.limits.time)
    }
    const stopped = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
    try {
      // Don't wait for tasks that don't stop by themselves.
      const finish = async () => {
        const results = await runTask(job, begin)
        return { results, size: (await writeJson(results)).length }
      }
      Object.assign(job, await Promise.race([finish(), stopped]), { state: 'Succeeded' })
    } catch (error) {
      const fault = error instanceof ServiceFault ? error : faultOf(error)
      if (!fault) console.error(`The job ${job.task} failed:`, error)
      const texts = fault
        ? [fault.message, ...fault.details]
        : [isNotWritable(error) ? notWritableMessage : 'The task failed.']
      job.messages.push(createMessage('Error', texts.join(' ')))
      if (!signal.aborted) job.state = 'Failed'
      else if (job.state === 'Cancelling') job.state = 'Cancelled'
    } finally {
      clearTimeout(timer)
      job.ended = Date.now()
      // Remaining listeners would keep the task's input in memory.
      job.controller.abort()
      this.#deleteOldJobs()
    }
  }

  #deleteOldJobs() {
    const { age: maxAge, size: maxSize, jobs: maxJobs } = this.limits
    const endedJobs = [...this.#jobs.values()].filter((job) => job.ended).sort((a, b) => a.ended - b.ended)
    const isOld = (job: Job) => Date.now() - job.ended > maxAge
    for (const { id } of endedJobs.filter(isOld)) this.#jobs.delete(id)
    // Jobs without results take up room, too.
    const recentJobs = endedJobs
      .filter((job) => !isOld(job))
      .map(({ id, size, visitor }) => ({ id, size: Math.max(size, maxSize / maxJobs), visitor }))
    let size = recentJobs.reduce((sum, job) => sum + job.size, 0)
    for (const job of heaviestFirst(recentJobs)) {
      if (size <= maxSize && this.#jobs.size < maxJobs) return
      this.#jobs.delete(job.id)
      size -= job.size
    }
  }
}

function toRecord({ id, task, state, messages, ended, results }: Job): JobRecord {
  return { id, task, state, messages, ended, data: Buffer.from(results ? JSON.stringify(results) : '') }
}

async function readJob(sharedJobs: TableStore<JobRecord>, id: string): Promise<Job | undefined> {
  const [record, canceled] = await Promise.all([sharedJobs.get(id), sharedJobs.get(`${id}/cancel`)])
  if (!record) return
  const { data, age, ...job } = record
  if (job.ended) return { ...job, results: data.length ? JSON.parse(String(data)) : undefined }
  if (age < heartbeatTimeout) return canceled ? { ...job, state: 'Cancelling' } : job
  const failure = createMessage('Error', 'The process that ran this job has stopped. Submit the job again.')
  return { ...job, state: 'Failed', ended: Date.now(), messages: [...job.messages, failure] }
}
