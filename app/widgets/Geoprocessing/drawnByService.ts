import type GPWidgetConfig from './GPWidgetConfig'

/** Whether results are shown as pictures of the service: also where it was configured, the service may have lost its map. */
export default function drawnByService({ useResultMapServer, serverInfo }: GPWidgetConfig): boolean {
  return useResultMapServer === true && serverInfo?.hasResultMapServer !== false
}
