import readDescription from 'corvane/readDescription'
import { urlToObject } from 'corvane/urlUtils'
import type BaseEditor from './BaseEditor'
import type GPWidgetConfig from './GPWidgetConfig'
import type { GPParamConfig, RecordSetDescription, ServerInfo } from './GPWidgetConfig'

/** A service's description of a parameter. */
export interface ParameterDescription extends Omit<GPParamConfig, 'label' | 'visible' | 'required'> {
  displayName?: string
  direction?: string
  parameterType?: string
}

/** A service's description of a task, with information about the service. */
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
    const url = getServiceUrl(taskUrl)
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

  /** Whether any result can become a layer or table of the map. */
  allowShareResult({ outputParams = [] }: GPWidgetConfig): boolean {
    return outputParams.some(
      ({ dataType, defaultValue }) =>
        dataType === 'GPRecordSet' ||
        (dataType === 'GPFeatureRecordSetLayer' &&
          !!(defaultValue as RecordSetDescription | null | undefined)?.geometryType),
    )
  },

  /** Makes an editor's `getValue` return a promise. */
  promisifyGetValue(editor: Pick<BaseEditor, 'getValue'>): void {
    const getValue = editor.getValue.bind(editor)
    editor.getValue = async () => getValue()
  },
}
export default utils

/** The URL of a task's service, with a slash at the end. */
export function getServiceUrl(taskUrl: string): string {
  return urlToObject(taskUrl)
    .path.replace(/\/+$/, '')
    .replace(/[^/]*$/, '')
}

/** Requests a description to find out whether the service has moved, because a redirect loses a posted form. */
export async function followRedirect(url: string, signal: AbortSignal): Promise<void> {
  // Everything below this path has moved with it.
  const trimmedUrl = url.replace(/\/+$/, '')
  await readDescription(trimmedUrl, { signal, disableIdentityLookup: true }).catch(() => null)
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
