import type GPWidgetConfig from './GPWidgetConfig'

/** Whether the service draws the results. This may be configured although the service no longer supports it. */
export default function isDrawnByService({ useResultMapServer, serverInfo }: GPWidgetConfig): boolean {
  return useResultMapServer === true && serverInfo?.hasResultMapServer !== false
}
