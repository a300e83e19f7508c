import type { Context } from '../Endpoints'
import { currentVersion } from '../layers/describe'
import { choicesOf } from './readValues'
import type { Input, Parameter, Task, TaskService } from './Task'

function executionType({ runsAsJobs }: TaskService): string {
  return `corvaneExecutionType${runsAsJobs ? 'Asynchronous' : 'Synchronous'}`
}

export function describeService(service: TaskService) {
  return {
    currentVersion: service.version ?? currentVersion,
    serviceDescription: service.description,
    tasks: Object.keys(service.tasks),
    executionType: executionType(service),
    resultMapServerName: service.hasMap ? service.name : '',
    maximumRecords: 150_000,
  }
}

/** Files are uploaded in a separate request, for services with tasks that read any. */
export function acceptsUploads({ tasks, version = currentVersion }: TaskService): boolean {
  const inputs = Object.values(tasks).flatMap((task) => Object.values(task.inputs))
  return version >= 10.1 && inputs.some(({ dataType }) => /GP(DataFile|RasterDataLayer)$/.test(dataType))
}

/** `url` is the URL of the task, whose page also serves as its help. */
export function describeTask(service: TaskService, name: string, context: Context, url: string) {
  const { label, description, inputs, outputs }: Task = service.tasks[name]
  return {
    name,
    displayName: label,
    description,
    category: '',
    helpUrl: `${url}?f=html`,
    executionType: executionType(service),
    parameters: [
      ...Object.entries(inputs).map(([name, input]) => describeInput(name, input, context)),
      ...Object.entries(outputs).map(([name, output]) => ({
        ...describeParameter(name, output),
        direction: 'corvaneGPParameterDirectionOutput',
        parameterType: 'corvaneGPParameterTypeDerived',
        defaultValue: emptySet(output, context),
      })),
    ],
  }
}

function describeInput(name: string, input: Input, context: Context) {
  const { optional, value = null } = input
  const choiceList = choicesOf(input, context)
  return {
    ...describeParameter(name, input),
    direction: 'corvaneGPParameterDirectionInput',
    parameterType: `corvaneGPParameterType${optional || value !== null ? 'Optional' : 'Required'}`,
    defaultValue: value ?? emptySet(input, context),
    ...(choiceList && { choiceList }),
  }
}

function describeParameter(name: string, { label, dataType, description = '', category = '' }: Parameter) {
  return { name, displayName: label, description, dataType, category }
}

/** An empty set that describes the features or records of a parameter. */
function emptySet({ dataType, geometryType, fields = [] }: Parameter, context: Context) {
  if (dataType !== 'GPFeatureRecordSetLayer' && dataType !== 'GPRecordSet') return null
  const geometryInfo = geometryType && { geometryType, spatialReference: { wkid: 102100, latestWkid: 3857 } }
  return {
    displayFieldName: '',
    ...geometryInfo,
    features: [],
    fields: typeof fields === 'function' ? fields(context) : fields,
  }
}
