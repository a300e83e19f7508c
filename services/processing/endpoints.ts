import type { FastifyReply, FastifyRequest } from 'fastify'
import Analyst from '../analysis/Analyst'
import { action, type Endpoints, expectForm, operation, originOf, parametersOf } from '../Endpoints'
import FileReader from '../formats/FileReader'
import languageOf from '../languageOf'
import servicePage from '../layers/servicePage'
import Outputs from '../maps/Outputs'
import Printer from '../printing/Printer'
import goneWith from '../requests/goneWith'
import { refuseRelayed } from '../requests/relayed'
import ServiceFault from '../ServiceFault'
import Queue from '../turns/Queue'
import visitorOf from '../visitorOf'
import { describeService, describeTask, takesUploads } from './describe'
import Jobs, { type Job, type Message, messageOf, type Results } from './Jobs'
import openFile from './openFile'
import readValues from './readValues'
import { describeMap, layersIn, sendPicture } from './resultMap'
import services, { exportTask, printingService } from './services'
import type { Input, Run, Task, TaskService } from './Task'
import taskPage from './taskPage'
import { createUploads, registerUploads } from './uploads'

const hour = 3_600_000
/** The maximum length of all messages of a run, because they are stored as long as its results. */
const mostTold = 50_000

/** Geoprocessing services: tasks that calculate something, either immediately or as jobs. */
const endpoints: Endpoints = (server, context) => {
  // Jobs can take minutes, so requests that wait for a response have their own queue.
  const queues = { answers: new Queue(2, { mostWaiting: 50 }), jobs: new Queue(2, { mostWaiting: 50 }) }
  const { stores } = context
  const remembered = { size: 64 * 1024 * 1024, age: hour }
  const jobs = new Jobs({ jobs: 500, ...remembered, time: hour / 6 }, stores.board?.('jobs', remembered))
  const outputs = new Outputs(
    '/server/results',
    stores.shelf('results', { size: 256 * 1024 * 1024, age: 6 * hour }),
  )
  outputs.register(server)
  const uploads = createUploads(stores)
  const reader = new FileReader()
  const files = { outputs, reader }
  const printer = new Printer()
  server.addHook('onClose', () =>
    Promise.all([reader, printer, Analyst.of(context.database)].map((thread) => thread.close())),
  )
  server.addHook('preClose', () => jobs.close())

  for (const service of services) {
    const address = `/server/rest/services/${service.name}/GPServer`
    const taskOf = ({ params }: FastifyRequest) => nameIn(service, (params as { task: string }).task)
    const jobOf = (request: FastifyRequest) =>
      jobs.find((request.params as { job: string }).job, `${service.name}/${taskOf(request)}`)

    operation(server, address, () => describeService(service), servicePage)
    operation(
      server,
      `${address}/:task`,
      (request) => {
        const task = taskOf(request)
        return describeTask(
          service,
          task,
          context,
          `${originOf(request)}${address}/${encodeURIComponent(task)}`,
        )
      },
      taskPage,
    )
    if (takesUploads(service)) registerUploads(server, address, uploads)
    const large = Object.values(service.tasks).flatMap(largeInputs)
    operation(
      server,
      `${address}/:task/execute`,
      (request, reply) => execute(service, taskOf(request), request, reply),
      undefined,
      large,
    )
    action(
      server,
      `${address}/:task/submitJob`,
      async (request) => {
        const work = workFor(service, taskOf(request), request, queues.jobs)
        const job = await jobs.submit(
          `${service.name}/${taskOf(request)}`,
          (job, begin) => work(job.messages, job.stopper.signal, begin),
          visitorOf(request),
        )
        return stateOf(job)
      },
      large,
    )
    operation(server, `${address}/:task/jobs/:job`, async (request) => {
      const job = await jobOf(request)
      return { ...stateOf(job), ...linksOf(service, taskOf(request), job) }
    })
    action(server, `${address}/:task/jobs/:job/cancel`, async (request) =>
      stateOf(await jobs.cancel(await jobOf(request))),
    )
    operation(server, `${address}/:task/jobs/:job/results/:name`, async (request, reply) => {
      const task = taskOf(request)
      const { results = {} } = await jobOf(request)
      const { name } = request.params as { name: string }
      const found = listOf(service, task, results).find(
        ({ paramName }) => paramName.toLowerCase() === name.toLowerCase(),
      )
      if (!found) throw new ServiceFault(404, `The job has no result "${name}".`)
      const parameters = parametersOf(request)
      const wantsMap = parameters.f === 'image' || parameters.bbox || parameters.imageSR
      if (!wantsMap || parameters.returnType === 'data') return found
      const layers = await layersIn(service.tasks[task], results, files, found.paramName)
      const mapImage = await sendPicture(context, files, layers, { request, parameters, reply })
      if (parameters.f === 'image') return mapImage
      return { ...found, dataType: 'GPRasterDataLayer', value: { mapImage } }
    })
    registerMap(service)
  }

  // The portal's print tool is the same task, at a fixed URL that pages know in advance.
  const printing = services.find(({ name }) => name === printingService)!
  const address = '/portal/sharing/tools/newPrint'
  operation(
    server,
    address,
    (request) => describeTask(printing, exportTask, context, originOf(request) + address),
    taskPage,
  )
  operation(
    server,
    `${address}/execute`,
    (request, reply) => execute(printing, exportTask, request, reply),
    undefined,
    largeInputs(printing.tasks[exportTask]),
  )

  async function execute(service: TaskService, task: string, request: FastifyRequest, reply: FastifyReply) {
    if (!service.tasks[task].isQuestion) expectForm(request)
    const messages: Message[] = []
    const work = workFor(service, task, request, queues.answers)
    return { results: listOf(service, task, await work(messages, goneWith(reply))), messages }
  }

  /** Publishes all results of a job as a map service. */
  function registerMap(service: TaskService) {
    const address = `/server/rest/services/${service.name}/MapServer/jobs/:job`
    const layersOf = async (request: FastifyRequest) => {
      const { task, results = {} } = await jobs.find((request.params as { job: string }).job)
      const name = Object.keys(service.tasks).find((name) => task === `${service.name}/${name}`)
      if (!name) throw new ServiceFault(404, 'There is no such job.')
      return layersIn(service.tasks[name], results, files)
    }
    operation(server, address, async (request) => describeMap(context, await layersOf(request)))
    operation(server, `${address}/export`, async (request, reply) => {
      const parameters = parametersOf(request)
      const [, ids] = /^show:([\d,]*)$/.exec(parameters.layers ?? '') ?? []
      const layers = (await layersOf(request)).filter(
        (_, id) => ids === undefined || ids.split(',').includes(String(id)),
      )
      return sendPicture(context, files, layers, { request, parameters, reply })
    })
  }

  /** Checks the request immediately, so that invalid ones fail right away. The returned function runs the task. */
  function workFor(service: TaskService, name: string, request: FastifyRequest, queue: Queue) {
    refuseRelayed(request)
    const task = service.tasks[name]
    const user = context.userOf(request)
    if (task.privileges?.some((privilege) => !context.may(user, privilege))) {
      throw user
        ? new ServiceFault(403, 'You do not have permissions to run this task.')
        : new ServiceFault(499, 'Token Required')
    }
    const values = readValues(task, parametersOf(request), context)
    const origin = originOf(request)
    const referer = request.headers.referer ?? request.headers.origin
    const visitor = visitorOf(request)
    return (messages: Message[], signal: AbortSignal, begin = () => {}): Promise<Results> => {
      let room = mostTold
      const tell = (type: 'Informative' | 'Warning') => (text: string) => {
        const message = messageOf(type, text)
        room -= message.description.length
        if (room >= 0) messages.push(message)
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
        say: tell('Informative'),
        warn: tell('Warning'),
        print: (order) => printer.print(order, run),
        keep: async (file) => origin + (await outputs.add({ ...file, visitor })),
        open: (file) => openFile(run, uploads, file),
        layers: async (file) => reader.layers(await run.open(file), request.headers['accept-language']),
        records: (name, features) => reader.records(name, features),
        raster: async (file) => reader.raster(await run.open(file)),
      }
      const work = async () => task.run(values as never, run)
      const workInTurn = () => {
        begin()
        return work()
      }
      const done = service.hasOwnTurns ? work() : queue.run(workInTurn, { signal })
      request.work = done
      return done
    }
  }
}
export default endpoints

/** Layers and maps can be sent as text, too. */
function largeInputs({ inputs }: Task): string[] {
  const isLarge = ({ dataType, choices }: Input) => !choices && /String|RecordSet/.test(dataType)
  return Object.keys(inputs).filter((name) => isLarge(inputs[name]))
}

function nameIn({ tasks }: TaskService, wanted: string): string {
  const name = Object.keys(tasks).find((name) => name.toLowerCase() === wanted.toLowerCase())
  if (!name) throw new ServiceFault(404, `The service has no task "${wanted}".`)
  return name
}

function listOf({ tasks }: TaskService, task: string, results: Results) {
  return Object.entries(tasks[task].outputs)
    .filter(([name]) => results[name] !== undefined)
    .map(([paramName, { dataType }]) => ({ paramName, dataType, value: results[paramName] }))
}

function stateOf({ id, state, messages }: Job) {
  return { jobId: id, jobStatus: `corvaneJob${state}`, messages }
}

/** The URLs of a job's results, once it has any. */
function linksOf({ tasks }: TaskService, task: string, { results }: Job) {
  if (!results) return {}
  const names = Object.keys(tasks[task].outputs).filter((name) => results[name] !== undefined)
  return { results: Object.fromEntries(names.map((name) => [name, { paramUrl: `results/${name}` }])) }
}
