import Control from 'toolkit/Control'
import dragRows from 'toolkit/dragRows'
import make from 'toolkit/make'
import { fillTemplate } from 'toolkit/template'
import type { Direction } from '../editorManager'
import type { GPParamConfig } from '../GPWidgetConfig'
import type texts from './nls/strings.json'

interface Options {
  params: GPParamConfig[]
  direction: Direction
  nls: typeof texts
}

/** The input or output parameters. The user sorts them with their handles. */
export default class ParamNodeList extends Control<{
  'select-param': [param: GPParamConfig, direction: Direction]
}> {
  #params = new Map<Element, GPParamConfig>()

  constructor(private options: Options) {
    super({ template: '<ul></ul>', baseClass: 'kesto-gp-params' })
    for (const param of options.params) this.#add(param)
    this.own(dragRows(this.domNode, { handles: '.handle', drop: (from, to) => this.#move(from, to) }))
  }

  getSize(): number {
    return this.options.params.length
  }

  selectDefault(): void {
    this.#select(this.domNode.firstElementChild!)
  }

  clearSelection(): void {
    this.mark(null)
  }

  mark(param: GPParamConfig | null): void {
    for (const node of this.domNode.children)
      node.ariaCurrent = this.#params.get(node) === param ? 'true' : null
  }

  getConfig(): GPParamConfig[] {
    return [...this.domNode.children].map((node) => this.#params.get(node)!)
  }

  #add(param: GPParamConfig): void {
    const { nls } = this.options
    const node = make('li')
    const button = make('button', 'param', { type: 'button' })
    const { name, dataType, required = false } = param
    for (const [label, value] of [
      [nls.name, name],
      [nls.type, dataType],
      [nls.required, required],
    ]) {
      const line = make('span', '', { textContent: `${label}: ` })
      line.append(make('bdi', '', { textContent: String(value) }))
      button.append(line)
    }
    const label = fillTemplate(nls.moveParam, { name })
    const handle = make('button', 'handle', { type: 'button', title: `${label}. ${nls.moveHint}` })
    handle.ariaLabel = label
    node.append(button, handle)
    this.#params.set(node, param)
    this.domNode.append(node)
    this.listen(button, 'click', () => this.#select(node))
    this.listen(handle, 'keydown', (event) => {
      const step = { ArrowUp: -1, ArrowDown: 1 }[event.key]
      if (!step) return
      event.preventDefault()
      const index = [...this.domNode.children].indexOf(node)
      if (this.domNode.children[index + step]) this.#move(index, index + step)
      handle.focus()
    })
  }

  #move(from: number, to: number): void {
    const { children } = this.domNode
    const node = children[from]!
    children[to]![from < to ? 'after' : 'before'](node)
    this.#select(node)
  }

  #select(node: Element): void {
    this.emit('select-param', this.#params.get(node)!, this.options.direction)
  }
}
