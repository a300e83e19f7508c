import { after } from 'toolkit/aspect'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import Graphic from '../graphic'
import GraphicDragger, { type Grip } from '../layers/drawing/GraphicDragger'
import type { Matrix } from '../layers/drawing/matrix'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import TextSymbol from '../symbols/TextSymbol'
import Box from './_Box'
import GraphicMover from './_GraphicMover'
import Toolbar from './_toolbar'
import VertexEditor from './_VertexEditor'
import defaults from './edit/options'
import textSymbolOf from './edit/textSymbolOf'
import type { BoxInfo, ClickInfo, EditEvents, EditOptions, TextSymbolEditor, VertexInfo } from './edit/types'
import TextEditor from './TextEditor'

export type { BoxInfo, ClickInfo, EditEvents, EditOptions, TextSymbolEditor, VertexInfo } from './edit/types'

/**
 * Edits one graphic on the map: its location, vertices, size, rotation, or text. Each step fires an event, and the
 * caller stores the result.
 */
export default class Edit extends Toolbar<EditEvents> {
  /** The tools. Combine several with "|". */
  static readonly MOVE = 1
  static readonly EDIT_VERTICES = 2
  static readonly SCALE = 4
  static readonly ROTATE = 8
  static readonly EDIT_TEXT = 16

  override readonly declaredClass = 'corvane.toolbars.Edit'

  onActivate = this.hook<[tool: number, graphic: Graphic]>('activate', 'tool', 'graphic')
  onDeactivate = this.hook<[tool: number, graphic: Graphic, info: { isModified: boolean }]>(
    'deactivate',
    'tool',
    'graphic',
    'info',
  )
  onGraphicMoveStart = this.hook<[graphic: Graphic]>('graphic-move-start', 'graphic')
  onGraphicFirstMove = this.hook<[graphic: Graphic]>('graphic-first-move', 'graphic')
  onGraphicMove = this.hook<[graphic: Graphic, transform: Matrix]>('graphic-move', 'graphic', 'transform')
  onGraphicMoveStop = this.hook<[graphic: Graphic, transform: Matrix]>(
    'graphic-move-stop',
    'graphic',
    'transform',
  )
  onGraphicClick = this.hook<[graphic: Graphic, info: ClickInfo]>('graphic-click', 'graphic', 'info')
  onVertexMoveStart = this.#vertexHook('vertex-move-start')
  onVertexFirstMove = this.#vertexHook('vertex-first-move')
  onVertexMove = this.hook<[graphic: Graphic, vertexinfo: VertexInfo, transform: Matrix]>(
    'vertex-move',
    'graphic',
    'vertexinfo',
    'transform',
  )
  onVertexMoveStop = this.hook<[graphic: Graphic, vertexinfo: VertexInfo, transform: Matrix]>(
    'vertex-move-stop',
    'graphic',
    'vertexinfo',
    'transform',
  )
  onVertexAdd = this.#vertexHook('vertex-add')
  onVertexClick = this.#vertexHook('vertex-click')
  onVertexMouseOver = this.#vertexHook('vertex-mouse-over')
  onVertexMouseOut = this.#vertexHook('vertex-mouse-out')
  onVertexDelete = this.#vertexHook('vertex-delete')
  onScaleStart = this.hook<[graphic: Graphic]>('scale-start', 'graphic')
  onScaleFirstMove = this.hook<[graphic: Graphic]>('scale-first-move', 'graphic')
  onScale = this.hook<[graphic: Graphic, info: BoxInfo]>('scale', 'graphic', 'info')
  onScaleStop = this.hook<[graphic: Graphic, info: BoxInfo]>('scale-stop', 'graphic', 'info')
  onRotateStart = this.hook<[graphic: Graphic]>('rotate-start', 'graphic')
  onRotateFirstMove = this.hook<[graphic: Graphic]>('rotate-first-move', 'graphic')
  onRotate = this.hook<[graphic: Graphic, info: BoxInfo]>('rotate', 'graphic', 'info')
  onRotateStop = this.hook<[graphic: Graphic, info: BoxInfo]>('rotate-stop', 'graphic', 'info')

  /** The layer for the toolbar's own graphics. */
  readonly _scratchGL
  _options: EditOptions
  /** Whether the graphic is in degrees and the map in Web Mercator. */
  _geo = false
  _isTextPoint = false
  _graphicMover: GraphicMover | null = null
  _vertexEditor: VertexEditor | null = null
  _boxEditor: Box | null = null
  _textEditor: TextEditor | null = null
  _textSymbolEditor: TextSymbolEditor | null = null

  #constructorOptions: Partial<EditOptions>
  #tool = 0
  #graphic: Graphic | null = null
  #isModified = false
  /** The marker at a text's location. */
  #textAnchor: Graphic | null = null
  #dragger: GraphicDragger | null = null
  #handle: Handle | null = null
  #isLoadingEditor = false

  constructor(map: CorvaneMap, options: Partial<EditOptions> = {}) {
    super(map)
    this.#constructorOptions = options
    this._options = { ...defaults(), ...options }
    this._scratchGL = map.graphics
    for (const type of [
      'graphic-first-move',
      'vertex-first-move',
      'vertex-add',
      'vertex-delete',
      'scale-first-move',
      'rotate-first-move',
    ] as const)
      this.on(type, () => (this.#isModified = true))
  }

  /** Called when a text box opens on the map, and when it closes. */
  onTextEditStart(_graphic: Graphic, _box: HTMLInputElement): void {}
  onTextEditEnd(_graphic: Graphic): void {}

  /** Ignores tools that don't fit the graphic. Throws if none is left. */
  activate(tool: number, graphic: Graphic, options: Partial<EditOptions> = {}): void {
    this.deactivate()
    const { map } = this
    // An empty geometry has nothing to drag.
    const type = graphic.geometry?.getExtent() ? graphic.geometry.type : ''
    const isShape = type === 'polyline' || type === 'polygon'
    const hasTool = (tools: number) => !!(tool & tools)
    this.#graphic = graphic
    this._options = { ...defaults(), ...this.#constructorOptions, ...options }
    const reference = graphic.geometry?.spatialReference
    this._geo = reference?.wkid === 4326 && map.spatialReference.isWebMercator()
    this.#prepareText(graphic, tool)
    if (hasTool(Edit.MOVE) && (isShape || type === 'point'))
      this._graphicMover = new GraphicMover(graphic, map, this, this.#textAnchor)
    if (hasTool(Edit.SCALE | Edit.ROTATE) && (isShape || this._isTextPoint)) {
      const { uniformScaling } = this._options
      const [canScale, canRotate] = [hasTool(Edit.SCALE), hasTool(Edit.ROTATE)]
      this._boxEditor = new Box(graphic, map, this, canScale, canRotate, uniformScaling, this._isTextPoint)
    }
    if (hasTool(Edit.EDIT_VERTICES) && (isShape || type === 'multipoint'))
      this._vertexEditor = VertexEditor.create(graphic, map, this)
    if (!this._graphicMover && !this._boxEditor && !this._vertexEditor) {
      this.#release()
      this._isTextPoint = false
      throw new Error(
        '[corvane.toolbars.Edit::activate] Unable to activate the tool. Check if the tool is valid for the given geometry type.',
      )
    }
    if (hasTool(Edit.EDIT_TEXT) && this._isTextPoint) {
      this._textEditor = new TextEditor(graphic, map, this)
      after(this._textEditor, 'onEditStart', () => this.#startTextEdit())
    }
    this.#tool = tool
    this.#dragger = new GraphicDragger(map, (event) => this.#gripAt(event))
    this.#handle = handles(
      map.on('pan-end', () => this.refresh()),
      map.on('extent-change', ({ levelChange }) => levelChange && this.refresh()),
      map.on('before-unload', () => this.deactivate()),
    )
    this.onActivate(tool, graphic)
    if (this._graphicMover || this._vertexEditor) map.snappingManager?._startSelectionLayerQuery()
  }

  deactivate(): void {
    const [tool, graphic, isModified] = [this.#tool, this.#graphic, this.#isModified]
    this._isTextPoint = false
    if (!tool || !graphic) return
    this.#tool = 0
    this.#release()
    this.map.enableKeyboardNavigation()
    this.#isModified = false
    this.#graphic = null
    this._geo = false
    this.onDeactivate(tool, graphic, { isModified })
    this.map.snappingManager?._stopSelectionLayerQuery()
  }

  /** Updates the handles, for example after other code has changed the graphic. */
  refresh(): void {
    this.#textAnchor?.setGeometry(this.#graphic!.geometry)
    this._vertexEditor?.refresh()
    this._boxEditor?.refresh()
  }

  getCurrentState(): { tool: number; graphic: Graphic | null; isModified: boolean } {
    return { tool: this.#tool, graphic: this.#graphic, isModified: this.#isModified }
  }

  /** Hides other handles during a drag, because they don't move with it. */
  _beginOperation(name: 'MOVE' | 'VERTICES' | 'BOX'): void {
    for (const editor of this.#otherEditors(name)) editor.suspend()
  }

  _endOperation(name: 'MOVE' | 'VERTICES' | 'BOX'): void {
    for (const editor of this.#otherEditors(name)) editor.resume()
  }

  /** Whether the pointer is on the graphic, or on the marker at its location. */
  _isOn({ graphic }: MapPointerEvent): boolean {
    return !!graphic && (graphic === this.#graphic || graphic === this.#textAnchor)
  }

  /** A text can't be moved while it is being edited in a text box. */
  #startTextEdit(): void {
    this.#removeTextAnchor()
    this.map.disableKeyboardNavigation()
    this._graphicMover = null
    this._boxEditor?.destroy()
    this._boxEditor = null
  }

  #vertexHook(type: keyof EditEvents) {
    return this.hook<[graphic: Graphic, vertexinfo: VertexInfo]>(type, 'graphic', 'vertexinfo')
  }

  #otherEditors(name: 'MOVE' | 'VERTICES' | 'BOX'): (VertexEditor | Box)[] {
    const editors = [name !== 'VERTICES' && this._vertexEditor, name !== 'BOX' && this._boxEditor]
    return editors.filter((editor) => !!editor)
  }

  /** The handles come first, because they are above the graphic. */
  #gripAt(event: MapPointerEvent): Grip | null {
    if (this._options.isSuspended?.()) return null
    return (
      this._vertexEditor?.gripAt(event) ??
      this._boxEditor?.gripAt(event) ??
      this._graphicMover?.gripAt(event) ??
      null
    )
  }

  /** Removes everything that `activate` created. */
  #release(): void {
    this.#handle?.remove()
    this.#dragger?.destroy()
    this._vertexEditor?.destroy()
    this._boxEditor?.destroy()
    this._textEditor?.destroy()
    this.#handle = this.#dragger = null
    this._graphicMover = this._vertexEditor = this._boxEditor = this._textEditor = null
    this._textSymbolEditor?.hide()
    this.#removeTextAnchor()
  }

  #removeTextAnchor(): void {
    if (this.#textAnchor) this._scratchGL.remove(this.#textAnchor, true)
    this.#textAnchor = null
  }

  // Texts

  #prepareText(graphic: Graphic, tool: number): void {
    const symbol = textSymbolOf(graphic)
    this._isTextPoint = !!symbol
    if (!symbol) return
    if (tool & stylingTools) {
      // The changes must only affect this graphic, so copy the symbol.
      graphic.setSymbol(new TextSymbol(symbol.toJson()))
      this.#showSymbolEditor(graphic)
    }
    if (tool & (Edit.MOVE | Edit.SCALE | Edit.ROTATE)) {
      const anchor = new Graphic(graphic.geometry, this._options.textAnchorSymbol)
      this.#textAnchor = this._scratchGL.add(anchor, true)
    }
  }

  #showSymbolEditor(graphic: Graphic): void {
    const { textSymbolEditor } = this._options
    if (this._textSymbolEditor) {
      this._textSymbolEditor.createForm(graphic)
      this._textSymbolEditor.show()
    } else if (textSymbolEditor) this.#useSymbolEditor(textSymbolEditor)
    else if (!this.#isLoadingEditor) void this.#loadSymbolEditor()
  }

  #useSymbolEditor(editor: TextSymbolEditor): void {
    this._textSymbolEditor = editor
    editor.on('symbol-change', () => this._boxEditor?.refresh())
  }

  async #loadSymbolEditor(): Promise<void> {
    this.#isLoadingEditor = true
    try {
      const { default: SymbolEditor } = await import('../controls/SymbolEditor')
      const graphic = this.#graphic
      if (!graphic || !this._isTextPoint || !(this.#tool & stylingTools) || this.map.destroyed) return
      const node = document.createElement('div')
      const container = this._options.textSymbolEditorHolder ?? this.map.root
      container.append(node)
      const editor = new SymbolEditor({ graphic }, node)
      const isOnMap = container === this.map.root
      const positionStyles = isOnMap
        ? { position: 'absolute', insetInline: '5px', marginInline: 'auto' }
        : { position: 'relative', left: '5px' }
      Object.assign(editor.domNode.style, { ...positionStyles, top: '20px', zIndex: '50' })
      editor.startup()
      this.#useSymbolEditor(editor)
      editor.createForm(graphic)
      // While the user is typing the text, the form stays hidden.
      if (this._textEditor?._editBox) editor.hide()
      else editor.show()
    } catch (error) {
      console.error('The form for texts could not be loaded.', error)
    } finally {
      this.#isLoadingEditor = false
    }
  }
}

/** The tools that change a text's appearance. */
const stylingTools = Edit.SCALE | Edit.ROTATE | Edit.EDIT_TEXT
