import type { FastifyReply, FastifyRequest } from 'fastify'
import AnalysisThread from '../analysis/AnalysisThread'
import {
  type Endpoints,
  originOf,
  parametersOf,
  registerReadOperation,
  registerWriteOperation,
  requireForm,
} from '../Endpoints'
import FileReader from '../formats/FileReader'
import languageOf from '../languageOf'
import servicePage from '../layers/servicePage'
import Outputs from '../maps/Outputs'
import Printer from '../printing/Printer'
import disconnectSignal from '../requests/disconnectSignal'
import { refuseRelayed } from '../requests/relayed'
import ServiceFault from '../ServiceFault'
import Queue from '../turns/Queue'
import visitorOf from '../visitorOf'
import { acceptsUploads, describeService, describeTask } from './describe'
import Jobs, { createMessage, type Job, type Message, type Results } from './Jobs'
import openFile from './openFile'
import readValues from './readValues'
import { describeMap, layersIn, sendImage } from './resultMap'
import services, { exportTask, printingService } from './services'
import type { Input, Run, Task, TaskService } from './Task'
import taskPage from './taskPage'
import { createUploads, registerUploads } from './uploads'

const hour = 3_600_000
/** The maximum length of all messages of a run, because they are stored as long as its results. */
const maxMessagesLength = 50_000

/** Geoprocessing services: tasks that calculate something, either immediately or as jobs. */
const endpoints: Endpoints = (server, context) => {
  // Jobs can take minutes, so requests that wait for a response have their own queue.
  const queues = { requests: new Queue(2, { maxWaiting: 50 }), jobs: new Queue(2, { maxWaiting: 50 }) }
  const { stores } = context
  const jobLimits = { size: 64 * 1024 * 1024, age: hour }
  const jobs = new Jobs({ jobs: 500, ...jobLimits, time: hour / 6 }, stores.sharedStore?.('jobs', jobLimits))
  const outputs = new Outputs(
    '/server/results',
    stores.temporaryStore('results', { size: 256 * 1024 * 1024, age: 6 * hour }),
  )
  outputs.register(server)
  const uploads = createUploads(stores)
  const reader = new FileReader()
  const files = { outputs, reader }
  const printer = new Printer()
  server.addHook('onClose', () =>
    Promise.all([reader, printer, AnalysisThread.of(context.database)].map((thread) => thread.close())),
  )
  server.addHook('preClose', () => jobs.close())

  for (const service of services) {
    const url = `/server/rest/services/${service.name}/GPServer`
    const taskNameOf = ({ params }: FastifyRequest) =>
      findTaskName(service, (params as { task: string }).task)
    const jobOf = (request: FastifyRequest) =>
      jobs.find((request.params as { job: string }).job, `${service.name}/${taskNameOf(request)}`)

    registerReadOperation(server, url, () => describeService(service), servicePage)
    registerReadOperation(
      server,
      `${url}/:task`,
      (request) => {
        const taskName = taskNameOf(request)
        return describeTask(
          service,
          taskName,
          context,
          `${originOf(request)}${url}/${encodeURIComponent(taskName)}`,
        )
      },
      taskPage,
    )
    if (acceptsUploads(service)) registerUploads(server, url, uploads)
    const largeParameters = Object.values(service.tasks).flatMap(largeInputs)
    registerReadOperation(
      server,
      `${url}/:task/execute`,
      (request, reply) => execute(service, taskNameOf(request), request, reply),
      undefined,
      largeParameters,
    )
    registerWriteOperation(
      server,
      `${url}/:task/submitJob`,
      async (request) => {
        const runTask = prepareRun(service, taskNameOf(request), request, queues.jobs)
        const job = await jobs.submit(
          `${service.name}/${taskNameOf(request)}`,
          (job, begin) => runTask(job.messages, job.controller.signal, begin),
          visitorOf(request),
        )
        return statusOf(job)
      },
      largeParameters,
    )
    registerReadOperation(server, `${url}/:task/jobs/:job`, async (request) => {
      const job = await jobOf(request)
      return { ...statusOf(job), ...linksOf(service, taskNameOf(request), job) }
    })
    registerWriteOperation(server, `${url}/:task/jobs/:job/cancel`, async (request) =>
      statusOf(await jobs.cancel(await jobOf(request))),
    )
    registerReadOperation(server, `${url}/:task/jobs/:job/results/:name`, async (request, reply) => {
      const taskName = taskNameOf(request)
      const { results = {} } = await jobOf(request)
      const { name } = request.params as { name: string }
      const result = listResults(service, taskName, results).find(
        ({ paramName }) => paramName.toLowerCase() === name.toLowerCase(),
      )
      if (!result) throw new ServiceFault(404, `The job has no result "${name}".`)
      const parameters = parametersOf(request)
      const wantsMap = parameters.f === 'image' || parameters.bbox || parameters.imageSR
      if (!wantsMap || parameters.returnType === 'data') return result
      const layers = await layersIn(service.tasks[taskName], results, files, result.paramName)
      const mapImage = await sendImage(context, files, layers, { request, parameters, reply })
      if (parameters.f === 'image') return mapImage
      return { ...result, dataType: 'GPRasterDataLayer', value: { mapImage } }
    })
    registerMap(service)
  }

  // The portal's print tool is the same task, at a fixed URL that pages know in advance.
  const printing = services.find(({ name }) => name === printingService)!
  const url = '/portal/sharing/tools/newPrint'
  registerReadOperation(
    server,
    url,
    (request) => describeTask(printing, exportTask, context, originOf(request) + url),
    taskPage,
  )
  registerReadOperation(
    server,
    `${url}/execute`,
    (request, reply) => execute(printing, exportTask, request, reply),
    undefined,
    largeInputs(printing.tasks[exportTask]),
  )

  async function execute(
    service: TaskService,
    taskName: string,
    request: FastifyRequest,
    reply: FastifyReply,
  ) {
    if (!service.tasks[taskName].allowsGet) requireForm(request)
    const messages: Message[] = []
    const runTask = prepareRun(service, taskName, request, queues.requests)
    return {
      results: listResults(service, taskName, await runTask(messages, disconnectSignal(reply))),
      messages,
    }
  }

  /** Publishes all results of a job as a map service. */
  function registerMap(service: TaskService) {
    const url = `/server/rest/services/${service.name}/MapServer/jobs/:job`
    const layersOf = async (request: FastifyRequest) => {
      const { task, results = {} } = await jobs.find((request.params as { job: string }).job)
      const name = Object.keys(service.tasks).find((name) => task === `${service.name}/${name}`)
      if (!name) throw new ServiceFault(404, 'There is no such job.')
      return layersIn(service.tasks[name], results, files)
    }
    registerReadOperation(server, url, async (request) => describeMap(context, await layersOf(request)))
    registerReadOperation(server, `${url}/export`, async (request, reply) => {
      const parameters = parametersOf(request)
      const [, ids] = /^show:([\d,]*)$/.exec(parameters.layers ?? '') ?? []
      const layers = (await layersOf(request)).filter(
        (_, id) => ids === undefined || ids.split(',').includes(String(id)),
      )
      return sendImage(context, files, layers, { request, parameters, reply })
    })
  }

  /** Checks the request immediately, so that invalid ones fail right away. The returned function runs the task. */
  function prepareRun(service: TaskService, name: string, request: FastifyRequest, queue: Queue) {
    refuseRelayed(request)
    const task = service.tasks[name]
    const user = context.userOf(request)
    if (task.privileges?.some((privilege) => !context.hasPrivilege(user, privilege))) {
      throw user
        ? new ServiceFault(403, 'You do not have permissions to run this task.')
        : new ServiceFault(499, 'Token Required')
    }
    const values = readValues(task, parametersOf(request), context)
    const origin = originOf(request)
    const referer = request.headers.referer ?? request.headers.origin
    const visitor = visitorOf(request)
    return (messages: Message[], signal: AbortSignal, begin = () => {}): Promise<Results> => {
      let remaining = maxMessagesLength
      const addMessage = (type: 'Informative' | 'Warning') => (text: string) => {
        const message = createMessage(type, text)
        remaining -= message.description.length
        if (remaining >= 0) messages.push(message)
      }
      const run: Run = {
        server,
        context,
        origin,
        referer,
        signal,
        user,
        begin,
        remoteAddress: request.ip,
        languageOf: (names) => languageOf(request, names),
        outSR: parametersOf(request)['env:outSR'],
        info: addMessage('Informative'),
        warn: addMessage('Warning'),
        print: (printRequest) => printer.print(printRequest, run),
        storeFile: async (file) => origin + (await outputs.add({ ...file, visitor })),
        openFile: (file) => openFile(run, uploads, file),
        readLayers: async (file) =>
          reader.readLayers(await run.openFile(file), request.headers['accept-language']),
        convertRecords: (name, features) => reader.convertRecords(name, features),
        readRaster: async (file) => reader.readRaster(await run.openFile(file)),
      }
      const runTask = async () => task.run(values as never, run)
      const runInTurn = () => {
        begin()
        return runTask()
      }
      const results = service.hasOwnQueue ? runTask() : queue.run(runInTurn, { signal })
      request.work = results
      return results
    }
  }
}
export default endpoints

/** Layers and maps can be sent as text, too. */
function largeInputs({ inputs }: Task): string[] {
  const isLarge = ({ dataType, choices }: Input) => !choices && /String|RecordSet/.test(dataType)
  return Object.keys(inputs).filter((name) => isLarge(inputs[name]))
}

function findTaskName({ tasks }: TaskService, requestedName: string): string {
  const name = Object.keys(tasks).find((name) => name.toLowerCase() === requestedName.toLowerCase())
  if (!name) throw new ServiceFault(404, `The service has no task "${requestedName}".`)
  return name
}

function listResults({ tasks }: TaskService, taskName: string, results: Results) {
  return Object.entries(tasks[taskName].outputs)
    .filter(([name]) => results[name] !== undefined)
    .map(([paramName, { dataType }]) => ({ paramName, dataType, value: results[paramName] }))
}

function statusOf({ id, state, messages }: Job) {
  return { jobId: id, jobStatus: `corvaneJob${state}`, messages }
}

/** The URLs of a job's results, once it has any. */
function linksOf({ tasks }: TaskService, taskName: string, { results }: Job) {
  if (!results) return {}
  const names = Object.keys(tasks[taskName].outputs).filter((name) => results[name] !== undefined)
  return { results: Object.fromEntries(names.map((name) => [name, { paramUrl: `results/${name}` }])) }
}
