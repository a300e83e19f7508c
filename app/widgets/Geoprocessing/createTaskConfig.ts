/*
 * Turns a task's description into a configuration by splitting its parameters into inputs and
 * outputs and giving each one initial display settings. Properties that aren't converted are
 * passed on as they are.
 */
import { unreadableMessage } from 'corvane/io/readResponse'
import { stripHTML } from 'toolkit/html'
import type GPWidgetConfig from './GPWidgetConfig'
import type { GPParamConfig } from './GPWidgetConfig'
import utils, { type ParameterDescription, type TaskDescription } from './utils'

/** Creates the initial configuration of a task from its service's description. */
export default function createTaskConfig(taskUrl: string, description: TaskDescription): GPWidgetConfig {
  const { executionType, parameters, ...rest } = description
  if (!Array.isArray(parameters)) throw new Error(unreadableMessage)
  // Every direction other than this one counts as an output.
  const isInput = ({ direction }: ParameterDescription) => direction === 'corvaneGPParameterDirectionInput'
  const config: GPWidgetConfig = {
    ...rest,
    taskUrl,
    isSynchronous: executionType === 'corvaneExecutionTypeSynchronous',
    inputParams: parameters.filter(isInput).map(createParam),
    outputParams: parameters.filter((parameter) => !isInput(parameter)).map(createParam),
  }
  // Added in a second step, because `allowShareResult` needs the finished output parameters.
  return { ...config, shareResults: utils.allowShareResult(config) }
}

/**
 * The three named properties are taken out so that they don't end up in the configuration in their
 * raw form.
 */
function createParam({
  displayName,
  direction,
  parameterType,
  ...rest
}: ParameterDescription): GPParamConfig {
  return {
    ...(rest as GPParamConfig),
    label: displayName && toPlainName(displayName),
    visible: true,
    required: parameterType === 'corvaneGPParameterTypeRequired',
    ...(rest.dataType === 'GPFeatureRecordSetLayer' && { featureSetMode: 'draw' }),
  }
}

/** Labels can contain HTML from authors, but not from services, so remove all markup, even if it is escaped. */
function toPlainName(name: string): string {
  const text = stripHTML(name)
  // Repeats until a pass changes nothing, because removing one layer of escaping can reveal markup
  // that the next pass has to strip.
  return text === name ? name : toPlainName(text)
}
