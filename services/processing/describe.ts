import type { Context } from '../Family'
import { currentVersion } from '../layers/describe'
import { choicesOf } from './readValues'
import type { Input, Parameter, Task, TaskService } from './Task'

function executionType({ byJobs }: TaskService): string {
  return `corvaneExecutionType${byJobs ? 'Asynchronous' : 'Synchronous'}`
}

export function describeService(service: TaskService) {
  return {
    currentVersion,
    serviceDescription: service.description,
    tasks: Object.keys(service.tasks),
    executionType: executionType(service),
    resultMapServerName: hasMap(service) ? service.name : '',
    maximumRecords: 1000,
  }
}

/** Whether a job's results can be looked at as a map. */
function hasMap({ tasks }: TaskService): boolean {
  return Object.values(tasks).some(({ outputs }) =>
    Object.values(outputs).some(({ dataType }) => dataType === 'GPFeatureRecordSetLayer'),
  )
}

export function describeTask(service: TaskService, name: string, context: Context) {
  const { label, description, inputs, outputs }: Task = service.tasks[name]
  return {
    ...{ name, displayName: label, description },
    executionType: executionType(service),
    parameters: [
      ...Object.entries(inputs).map(([name, input]) => describeInput(name, input, context)),
      ...Object.entries(outputs).map(([name, output]) => ({
        ...{ name, displayName: output.label, description: output.description ?? '' },
        dataType: output.dataType,
        direction: 'corvaneGPParameterDirectionOutput',
        parameterType: 'corvaneGPParameterTypeDerived',
        defaultValue: emptySetOf(output, context),
      })),
    ],
  }
}

/** Features that aren't there yet are described by a set without any. */
function emptySetOf({ schema }: Parameter, context: Context) {
  return schema ? { ...(typeof schema === 'function' ? schema(context) : schema), features: [] } : null
}

function describeInput(name: string, input: Input, context: Context) {
  const { label, dataType, description = '', optional, value = null } = input
  const choiceList = choicesOf(input, context)
  return {
    ...{ name, displayName: label, description, dataType },
    direction: 'corvaneGPParameterDirectionInput',
    parameterType: `corvaneGPParameterType${optional || value !== null ? 'Optional' : 'Required'}`,
    defaultValue: value ?? emptySetOf(input, context),
    ...(choiceList && { choiceList }),
  }
}
