import readDescription from 'corvane/readDescription'
import { urlToObject } from 'corvane/urlUtils'
import type BaseEditor from './BaseEditor'
import type GPWidgetConfig from './GPWidgetConfig'
import type { DescribedRecords, GPParamConfig, ServerInfo } from './GPWidgetConfig'

/** A parameter as a service describes it. */
export interface ParameterDescription extends Omit<GPParamConfig, 'label' | 'visible' | 'required'> {
  displayName?: string
  direction?: string
  parameterType?: string
}

/** A task as its service describes it, and what is known of the service. */
export interface TaskDescription extends Record<string, unknown> {
  executionType?: string
  helpUrl?: string
  parameters?: ParameterDescription[]
  serverInfo: ServerInfo
  useResultMapServer: boolean
}

interface ServiceDescription {
  currentVersion?: number
  executionType?: string
  resultMapServerName?: string
}

const utils = {
  async getServiceDescription(taskUrl: string, signal?: AbortSignal): Promise<TaskDescription> {
    const task = await readDescription<Record<string, unknown>>(taskUrl, { signal })
    const url = serviceUrlOf(taskUrl)
    const service = await readDescription<ServiceDescription>(url, { signal, useProxy: false })
    const { currentVersion = 0, executionType, resultMapServerName } = service
    const serverInfo: ServerInfo = {
      currentVersion,
      url,
      hasResultMapServer: executionType === 'corvaneExecutionTypeAsynchronous' && !!resultMapServerName,
      ...(await readUploadInfo(url, currentVersion, signal)),
    }
    return { ...task, serverInfo, useResultMapServer: serverInfo.hasResultMapServer }
  },

  /** Whether there is a result that can become a layer or a table of the map. */
  allowShareResult({ outputParams = [] }: GPWidgetConfig): boolean {
    return outputParams.some(
      ({ dataType, defaultValue }) =>
        dataType === 'GPRecordSet' ||
        (dataType === 'GPFeatureRecordSetLayer' &&
          !!(defaultValue as DescribedRecords | null | undefined)?.geometryType),
    )
  },

  /** From now on the editor's value comes as a promise, whatever its own way. */
  promisifyGetValue(editor: Pick<BaseEditor, 'getValue'>): void {
    const getValue = editor.getValue.bind(editor)
    editor.getValue = async () => getValue()
  },
}
export default utils

/** The address of a task's service, with a slash at its end. */
export function serviceUrlOf(taskUrl: string): string {
  return urlToObject(taskUrl)
    .path.replace(/\/+$/, '')
    .replace(/[^/]*$/, '')
}

/** Only who reads learns where a service has moved to: what is sent to its old address gets lost on the way. */
export async function followMove(url: string, signal: AbortSignal): Promise<void> {
  // What lies below it has moved along.
  const place = url.replace(/\/+$/, '')
  await readDescription(place, { signal, disableIdentityLookup: true }).catch(() => null)
}

async function readUploadInfo(
  url: string,
  version: number,
  signal?: AbortSignal,
): Promise<Pick<ServerInfo, 'supportsUpload' | 'maxUploadFileSize'>> {
  if (version < 10.1) return { supportsUpload: false }
  try {
    const { maxUploadFileSize } = await readDescription<ServerInfo>(`${url}uploads/info`, { signal })
    return { supportsUpload: true, ...(maxUploadFileSize !== undefined && { maxUploadFileSize }) }
  } catch {
    signal?.throwIfAborted()
    return { supportsUpload: false }
  }
}
