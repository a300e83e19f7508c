import type { ConfigElement, GroupElement, WidgetElement } from './AppConfig'
import type BaseWidget from './BaseWidget'
import overlays from './overlays'
import PanelManager from './PanelManager'

// biome-ignore lint/suspicious/noExplicitAny: a mixin's constructor accepts whatever its base accepts
type WidgetClass = abstract new (...args: any[]) => BaseWidget

interface ElementOverrides {
  index?: number
  openType?: GroupElement['openType']
}

/** What the framework needs from a theme's controller. */
export interface PoolController extends BaseWidget {
  getOpenedIds(): string[] | undefined
  setOpenedIds(ids: string[]): void
  getAllConfigs(): ConfigElement[]
  getConfigById(id: string): ConfigElement | undefined
  isControlled(id: string): boolean
  widgetIsControlled(id: string): boolean
}

/** Makes a widget the controller of the widget pool, or of the part that its element specifies. */
export default function PoolControllerMixin<Base extends WidgetClass>(base: Base) {
  abstract class Controller extends base {
    declare controlledWidgets?: string[] | 'all'
    declare controlledGroups?: string[] | 'all'
    panelManager = PanelManager.getInstance()
    #overrides = new Map<string, ElementOverrides>()
    #highlightedIcons: (Element | null | undefined)[] = []

    override postCreate(): void {
      super.postCreate()
      this.controlledWidgets ??= 'all'
      this.controlledGroups ??= 'all'
      this.own(overlays.registerCover(this.domNode, 'dock'))
    }

    /** The controlled widgets and groups that are open. */
    getOpenedIds(): string[] | undefined {
      return undefined
    }

    setOpenedIds(_ids: string[]): void {}

    /** The icons for an element in the controller, scrolled into view if necessary. */
    revealIcons(_id: string): (Element | null | undefined)[] {
      return []
    }

    /** Highlights the icons of an element for the builder. */
    override onAction(action: string, data: unknown): void {
      if (action !== 'highLight' && action !== 'removeHighLight') return
      const { widgetId = '' } = (data ?? {}) as { widgetId?: string }
      for (const icon of this.#highlightedIcons) icon?.classList.remove('kesto-highlight')
      this.#highlightedIcons = action === 'highLight' ? this.revealIcons(widgetId) : []
      for (const icon of this.#highlightedIcons) icon?.classList.add('kesto-highlight')
    }

    /**
     * Sets the order of an element and how it opens, for this controller only. The configuration stays as it is,
     * because all widgets share it.
     */
    overrideElement(id: string, overrides: ElementOverrides): void {
      this.#overrides.set(id, { ...this.#overrides.get(id), ...overrides })
    }

    getWidgetConfigs(): WidgetElement[] {
      return this.#withOverrides(selectControlled(this.appConfig.widgetPool?.widgets, this.controlledWidgets))
    }

    getGroupConfigs(): GroupElement[] {
      return this.#withOverrides(selectControlled(this.appConfig.widgetPool?.groups, this.controlledGroups))
    }

    #withOverrides<T extends ConfigElement>(elements: T[]): T[] {
      return elements.map((element) => {
        const overrides = this.#overrides.get(element.id)
        return overrides ? { ...element, ...overrides } : element
      })
    }

    getAllConfigsIncludeInvisible(): ConfigElement[] {
      const all: ConfigElement[] = [...this.getWidgetConfigs(), ...this.getGroupConfigs()]
      return all.sort((a, b) => (a.index ?? 0) - (b.index ?? 0))
    }

    getAllConfigs(): ConfigElement[] {
      return this.getAllConfigsIncludeInvisible().filter((element) => element.visible)
    }

    getConfigById(id: string): ConfigElement | undefined {
      return this.getAllConfigs().find((element) => element.id === id)
    }

    isControlled(id: string): boolean {
      return this.getAllConfigsIncludeInvisible().some((element) => element.id === id)
    }

    widgetIsControlled(id: string): boolean {
      return this.getAllConfigsIncludeInvisible().some(isOrHas(id))
    }
  }
  return Controller
}

/** Returns a function that tests whether an element has this ID, or contains a widget that does. */
export function isOrHas(id: string): (element: ConfigElement) => boolean {
  return (element) => element.id === id || !!element.widgets?.some((widget) => widget.id === id)
}

function selectControlled<T extends { id: string }>(
  elements: T[] | undefined,
  controlledIds: string[] | 'all' | undefined,
): T[] {
  if (!elements) return []
  if (controlledIds === 'all') return [...elements]
  return Array.isArray(controlledIds) ? elements.filter((element) => controlledIds.includes(element.id)) : []
}
