import Color from 'corvane/Color'
import type { LiveAppConfig } from 'kesto/AppConfig'
import loadStyleColor from 'kesto/loadStyleColor'
import textColorOn from 'kesto/utils/textColorOn'
import type { Entry } from './Entry'

interface Options {
  /** Elements, each with the style property that gets the color. */
  updateNodes: [node: HTMLElement, property: string][]
  layerList: Entry[]
  theme: LiveAppConfig['theme']
}

/** Gives the panel the color of the theme's style, and each cluster layer a shade of it. */
export default class ThemeColorManager {
  #options: Options
  #styleName = ''

  constructor(options: Options) {
    this.#options = options
    void this.getStyleColor()
  }

  setStyle(name: string): void {
    void this.getStyleColor(name)
  }

  async getStyleColor(name?: string): Promise<void> {
    const { theme } = this.#options
    if (!theme) return
    const styleName = name || theme.styles?.[0] || 'default'
    this.#styleName = styleName
    const color = await loadStyleColor({ theme: { ...theme, styles: [styleName] } }, '')
    if (styleName === this.#styleName) this.updateUI(color)
  }

  updateUI(color: string): void {
    if (!color) return
    const { updateNodes, layerList } = this.#options
    for (const [node, property] of updateNodes) {
      node.style.setProperty(property, color)
      if (property === 'background-color') node.style.color = textColorOn(color)
    }
    this.updateClusterLayerColors(layerList, new Color(color))
  }

  updateClusterLayerColors(entries: Entry[], base: Color): void {
    let offset = 30
    for (const { cluster, item } of entries) {
      if (cluster?.symbolData.clusterType !== 'ThemeCluster') continue
      const color = new Color(base.toRgb().map((channel) => wrapChannel(channel - offset)))
      cluster.setColor(color)
      cluster.clusterFeatures()
      item.showClusterColor(color)
      offset *= 2
    }
  }
}

/** Values below 0 continue at the bright end: -1 becomes 254. */
function wrapChannel(channel: number): number {
  return channel < 0 ? wrapChannel(channel + 255) : channel
}
