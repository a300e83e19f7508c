import type { ConfigElement, LiveAppConfig } from 'kesto/AppConfig'
import type BaseWidgetPanel from 'kesto/BaseWidgetPanel'
import PanelManager from 'kesto/PanelManager'

const size = { width: 480, height: 480 }

/** Shows the About page in a panel that can be moved and closed: the default one, or a theme's own. */
export default function showAbout(
  { about: uri = '' }: LiveAppConfig,
  label: string,
  panel?: ConfigElement['panel'],
): Promise<BaseWidgetPanel> {
  const map = document.getElementById(kestoConfig.mapId)!
  const left = Math.max(0, (map.clientWidth - size.width) / 2)
  const top = Math.max(0, (map.clientHeight - size.height) / 3)
  const position = { left, top, ...size, relativeTo: 'map' as const }
  return PanelManager.getInstance().showPanel({
    id: `${uri}_1`,
    uri,
    label,
    visible: true,
    panel: { ...panel, position },
  })
}
