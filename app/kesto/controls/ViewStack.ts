import Control, { controlOf } from 'toolkit/Control'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/viewStack.css'

/** An element or a control. Its owner sets the label, by which the view can be selected. */
export type View = (HTMLElement | Control) & { label?: string }

export interface ViewStackOptions extends WidgetOptions {
  views?: View[] | null
}

/** Shows one of several views at a time. */
export default class ViewStack extends Control {
  declaredClass = 'kesto.controls.ViewStack'
  views: View[]
  currentView: View | null = null

  constructor(options: ViewStackOptions = {}, node?: HTMLElement | string | null) {
    super({ baseClass: 'kesto-viewstack' }, node)
    applyWidgetOptions(this, options)
    this.views = [...(options.views ?? [])]
    for (const view of this.views) {
      this.appendView(view)
      nodeOf(view).style.display = 'none'
    }
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    if (this.views.length) this.switchView(0)
  }

  override resize(): void {
    if (this.currentView instanceof Control) this.currentView.resize()
  }

  /** The new view is visible until the next switch. */
  addView(view: View): void {
    this.views.push(view)
    this.appendView(view)
  }

  removeView(view: View): void {
    const index = this.views.indexOf(view)
    if (index < 0) return
    this.views.splice(index, 1)
    if (this.currentView === view) this.currentView = null
    discard(view)
  }

  /** Shows a view, specified by index, by label, or directly. If it doesn't exist, no view is visible. */
  switchView(viewOrKey: number | string | View): void {
    const target =
      (typeof viewOrKey === 'number'
        ? this.views[viewOrKey]
        : typeof viewOrKey === 'string'
          ? this.getViewByLabel(viewOrKey)
          : viewOrKey) ?? null
    for (const view of this.views) if (view) nodeOf(view).style.display = view === target ? 'block' : 'none'
    this.currentView = target
    if (target instanceof Control) {
      if (!target.started) target.startup()
      target.started = true
      // While the view was hidden, nothing in it had a size.
      target.resize()
    }
    this.onViewSwitch(target)
  }

  getSelectedView(): View | null {
    return this.currentView
  }

  getSelectedLabel(): string {
    return this.currentView?.label ?? ''
  }

  getViewByLabel(label: string): View | null {
    return this.views.find((view) => view?.label === label) ?? null
  }

  /** Owners can replace this or attach to it. */
  onViewSwitch(_view: View | null): void {}

  private appendView(view: View): void {
    const node = nodeOf(view)
    node.classList.add('view')
    this.domNode.append(node)
  }
}

export function nodeOf(view: View): HTMLElement {
  return view instanceof Control ? view.domNode : view
}

/** Destroys a control and all controls inside it. An element is only removed from the page. */
export function discard(view: View): void {
  if (view instanceof Control) {
    for (const node of view.domNode.querySelectorAll('*')) controlOf(node)?.destroy()
    view.destroy()
  } else view.remove()
}
