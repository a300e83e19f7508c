import type { ConfigElement, GroupElement, WidgetElement } from './AppConfig'
import type BaseWidget from './BaseWidget'
import PanelManager from './PanelManager'
import room from './room'

// biome-ignore lint/suspicious/noExplicitAny: a mixin's constructor accepts whatever its base accepts
type WidgetClass = abstract new (...args: any[]) => BaseWidget

interface OwnKeys {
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
    #own = new Map<string, OwnKeys>()
    #marked: (Element | null | undefined)[] = []

    override postCreate(): void {
      super.postCreate()
      this.controlledWidgets ??= 'all'
      this.controlledGroups ??= 'all'
      this.own(room.lieOver(this.domNode, 'dock'))
    }

    /** The controlled widgets and groups that are open. */
    getOpenedIds(): string[] | undefined {
      return undefined
    }

    setOpenedIds(_ids: string[]): void {}

    /** The icons for an element in the controller, scrolled into view if necessary. */
    iconsOf(_id: string): (Element | null | undefined)[] {
      return []
    }

    /** Highlights the icons of an element for the builder. */
    override onAction(action: string, data: unknown): void {
      if (action !== 'highLight' && action !== 'removeHighLight') return
      const { widgetId = '' } = (data ?? {}) as { widgetId?: string }
      for (const icon of this.#marked) icon?.classList.remove('kesto-highlight')
      this.#marked = action === 'highLight' ? this.iconsOf(widgetId) : []
      for (const icon of this.#marked) icon?.classList.add('kesto-highlight')
    }

    /**
     * Sets the order of an element and how it opens, for this controller only. The configuration stays as it is,
     * because all widgets share it.
     */
    arrange(id: string, keys: OwnKeys): void {
      this.#own.set(id, { ...this.#own.get(id), ...keys })
    }

    getWidgetConfigs(): WidgetElement[] {
      return this.#arranged(choose(this.appConfig.widgetPool?.widgets, this.controlledWidgets))
    }

    getGroupConfigs(): GroupElement[] {
      return this.#arranged(choose(this.appConfig.widgetPool?.groups, this.controlledGroups))
    }

    #arranged<T extends ConfigElement>(elements: T[]): T[] {
      return elements.map((element) => {
        const own = this.#own.get(element.id)
        return own ? { ...element, ...own } : element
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

/** Finds an element by its own id or that of a widget in it. */
export function isOrHas(id: string): (element: ConfigElement) => boolean {
  return (element) => element.id === id || !!element.widgets?.some((widget) => widget.id === id)
}

function choose<T extends { id: string }>(
  elements: T[] | undefined,
  controlled: string[] | 'all' | undefined,
): T[] {
  if (!elements) return []
  if (controlled === 'all') return [...elements]
  return Array.isArray(controlled) ? elements.filter((element) => controlled.includes(element.id)) : []
}
