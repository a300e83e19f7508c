import { substitute } from 'corvane/lang'
import Control from 'toolkit/Control'
import { listen } from 'toolkit/Handle'
import { type CropBox, coverSize, fitCropWindow, offsetAfterZoom, type Size } from './imageChooser/cropping'
import Message from './Message'
import type Popup from './Popup'
import './css/cropImage.css'

export interface CropImageOptions {
  imageSrc: string
  /** The size of the cropped image in pixels. */
  realWidth?: number
  realHeight?: number
  /** The width of the crop window divided by its height. By default, the same as for the cropped image. */
  ratio?: number
  nls?: { cropWaining?: string; [key: string]: string | undefined }
  /** The dialog around this control. It closes if the image can't be used. */
  popup?: Popup
}

const template = `
<div>
  <div class="crop-section" data-attach-point="cropSection">
    <img class="loading-image" src="kesto/images/loading_circle.gif" alt="" data-attach-point="loadingImg">
    <div class="viewer-box hide-status" tabindex="0" role="group" aria-label="\${position}" data-attach-point="viewerBox">
      <img class="base-image hide-status" alt="" draggable="false" data-attach-point="baseImage">
      <div class="viewer-content" data-attach-point="viewerContent">
        <img class="viewer-image hide-status" alt="" draggable="false" data-attach-point="viewerImage">
      </div>
    </div>
  </div>
  <div class="controller hide-status">
    <button type="button" class="zoom-out" title="\${zoomOut}" aria-label="\${zoomOut}" data-attach-point="zoomOutBtn"></button>
    <div class="slider" data-attach-point="sliderNode">
      <div class="horizontal"></div>
      <div class="button" role="slider" tabindex="0" aria-label="\${zoom}" aria-valuemin="0" aria-valuemax="100" data-attach-point="sliderButton"></div>
    </div>
    <button type="button" class="zoom-in" title="\${zoomIn}" aria-label="\${zoomIn}" data-attach-point="zoomInBtn"></button>
  </div>
</div>`

const zoomStep = 20
const moveStep = 10

/** A crop window over an image. The user moves and zooms the image until the window shows the right part. */
export default class CropImage extends Control<{ ready: object }> {
  declaredClass = 'kesto.controls._CropImage'
  realWidth: number
  realHeight: number
  ratio: number
  nls: NonNullable<CropImageOptions['nls']>
  popup?: Popup

  idealWidth = 0
  idealHeight = 0
  _maxImageWidth = 0
  _maxImageHeight = 0
  _minImageWidth = 0
  _minImageHeight = 0
  _currentImageWidth = 0
  _currentImageHeight = 0
  _currentLeft = 0
  _currentTop = 0
  _zoomRatio = 0
  _latestPercentage = 0

  cropSection = this.attached('cropSection')
  loadingImg = this.attached('loadingImg')
  viewerBox = this.attached('viewerBox')
  viewerContent = this.attached('viewerContent')
  viewerImage = this.attached<HTMLImageElement>('viewerImage')
  baseImage = this.attached<HTMLImageElement>('baseImage')
  sliderNode = this.attached('sliderNode')
  sliderButton = this.attached('sliderButton')
  zoomOutBtn = this.attached<HTMLButtonElement>('zoomOutBtn')
  zoomInBtn = this.attached<HTMLButtonElement>('zoomInBtn')

  constructor(options: CropImageOptions, node?: HTMLElement | string | null) {
    super({ template, texts: kestoNls.imageChooser, baseClass: 'kesto-crop-image' }, node)
    this.realWidth = options.realWidth ?? 30
    this.realHeight = options.realHeight ?? 30
    this.ratio = options.ratio ?? this.realWidth / this.realHeight
    this.nls = options.nls ?? kestoNls.imageChooser
    this.popup = options.popup
    this.listen(this.baseImage, 'load', () => this._init())
    this.listen(this.baseImage, 'error', () => this.rejectImage(kestoNls.imageChooser.notReadable))
    this.listen(this.viewerBox, 'pointerdown', (event) => this._onViewerMouseDown(event))
    this.listen(this.viewerBox, 'keydown', (event) => this.moveByKey(event))
    this.listen(this.sliderNode, 'pointerdown', (event) => this._onSliderMouseDown(event))
    this.listen(this.sliderButton, 'keydown', (event) => this.zoomByKey(event))
    this.listen(this.zoomOutBtn, 'click', () => this._onZoomOutClick())
    this.listen(this.zoomInBtn, 'click', () => this._onZoomInClick())
    // Turning a phone changes the available space.
    this.listen(window, 'resize', () => this._zoomRatio && this._init())
    this.setImageSrc(options.imageSrc)
  }

  setImageSrc(url: string): void {
    this.viewerImage.src = url
    this.baseImage.src = url
  }

  getImageSize(): Size {
    return { w: this._currentImageWidth, h: this._currentImageHeight }
  }

  getCropSize(): CropBox {
    const { idealWidth: w, idealHeight: h } = this
    // Subtracting avoids -0.
    return { l: 0 - this._currentLeft, t: 0 - this._currentTop, w, h }
  }

  _init(): void {
    this.loadingImg.hidden = true
    const { naturalWidth, offsetWidth, naturalHeight, offsetHeight } = this.baseImage
    const naturalSize = { w: naturalWidth || offsetWidth, h: naturalHeight || offsetHeight }
    if (naturalSize.w < this.realWidth && naturalSize.h < this.realHeight) {
      const { realWidth: width, realHeight: height } = this
      this.rejectImage(substitute({ width, height }, this.nls.cropWaining ?? ''))
      return
    }
    const available = innerSize(this.cropSection)
    const cropWindow = fitCropWindow(available, this.ratio)
    Object.assign(this, { idealWidth: cropWindow.w, idealHeight: cropWindow.h })
    Object.assign(this.viewerBox.style, { width: `${cropWindow.w}px`, height: `${cropWindow.h}px` })
    const padding = `${Math.abs(this.cropSection.offsetHeight - cropWindow.h) / 2}px`
    Object.assign(this.cropSection.style, { paddingTop: padding, paddingBottom: padding })

    const minSize = coverSize(naturalSize, cropWindow)
    this._maxImageWidth = naturalSize.w
    this._maxImageHeight = naturalSize.h
    this._minImageWidth = minSize.w
    this._minImageHeight = minSize.h
    this._zoomRatio = naturalSize.w / minSize.w
    this.positionImage(minSize, -(minSize.w - cropWindow.w) / 2, -(minSize.h - cropWindow.h) / 2)
    for (const element of this.domNode.querySelectorAll('.hide-status'))
      element.classList.remove('hide-status')
    this._latestPercentage = isRTL ? 100 : 0
    this.showZoom(0)
    this.emit('ready', {})
  }

  private rejectImage(message: string): void {
    this.loadingImg.hidden = true
    const dialog = new Message({ text: message })
    const timer = setTimeout(() => {
      this.popup?.close()
      dialog.enabledButtons[0]?.focus()
    }, 50)
    this.own({ remove: () => clearTimeout(timer) })
  }

  private positionImage({ w, h }: Size, left: number, top: number): void {
    this._currentImageWidth = w
    this._currentImageHeight = h
    this._currentLeft = left
    this._currentTop = top
    const box = { width: `${w}px`, height: `${h}px`, left: `${left}px`, top: `${top}px` }
    for (const { style } of [this.viewerImage, this.baseImage]) Object.assign(style, box)
  }

  _onViewerMouseDown(event: PointerEvent): void {
    let { clientX, clientY } = event
    this.drag(this.viewerBox, event, (moveEvent) => {
      this._resetImagePosition(moveEvent.clientX - clientX, moveEvent.clientY - clientY)
      // Update this even if the image has reached an edge, so that it follows as soon as the pointer turns back.
      ;({ clientX, clientY } = moveEvent)
    })
  }

  _resetImagePosition(x: number, y: number): void {
    const size = this.getImageSize()
    const clamp = (offset: number, windowLength: number, length: number) =>
      Math.min(0, Math.max(Math.min(0, windowLength - length), offset))
    const left = clamp(this._currentLeft + x, this.idealWidth, size.w)
    const top = clamp(this._currentTop + y, this.idealHeight, size.h)
    this.positionImage(size, left, top)
  }

  private moveByKey(event: KeyboardEvent): void {
    const steps: Record<string, [number, number]> = {
      ArrowLeft: [moveStep, 0],
      ArrowRight: [-moveStep, 0],
      ArrowUp: [0, moveStep],
      ArrowDown: [0, -moveStep],
    }
    const step = steps[event.key]
    if (!step) return
    event.preventDefault()
    this._resetImagePosition(...step)
  }

  _onSliderMouseDown(event: PointerEvent): void {
    if (this._zoomRatio <= 1) return
    const box = this.sliderNode.getBoundingClientRect()
    const handleMove = ({ clientX }: PointerEvent) => this.zoomTo((100 * (clientX - box.left)) / box.width)
    this.drag(this.sliderNode, event, handleMove)
    handleMove(event)
  }

  _onZoomInClick(): void {
    this.zoomTo(this._latestPercentage + (isRTL ? -zoomStep : zoomStep))
  }

  _onZoomOutClick(): void {
    this.zoomTo(this._latestPercentage + (isRTL ? zoomStep : -zoomStep))
  }

  private zoomByKey(event: KeyboardEvent): void {
    const steps: Record<string, number> = { ArrowLeft: -5, ArrowRight: 5 }
    const zoomInStep = isRTL ? -5 : 5
    const step = { ...steps, ArrowUp: zoomInStep, ArrowDown: -zoomInStep }[event.key]
    if (!step) return
    event.preventDefault()
    this.zoomTo(this._latestPercentage + step)
  }

  private zoomTo(percentage: number): void {
    if (this._zoomRatio <= 1) return
    this._moveSliderButton(Math.min(100, Math.max(0, percentage)))
  }

  /** `percentage` counts from the left end of the slider, even in right-to-left pages. */
  _moveSliderButton(percentage: number): void {
    this._latestPercentage = percentage
    const zoom = isRTL ? 100 - percentage : percentage
    this.showZoom(zoom)
    const factor = 1 + ((this._zoomRatio - 1) * zoom) / 100
    const before = this.getImageSize()
    const after = { w: this._minImageWidth * factor, h: this._minImageHeight * factor }
    const left = offsetAfterZoom(this._currentLeft, this.idealWidth, before.w, after.w)
    const top = offsetAfterZoom(this._currentTop, this.idealHeight, before.h, after.h)
    this.positionImage(after, left, top)
  }

  private showZoom(zoom: number): void {
    this.sliderButton.style.left = `${this._latestPercentage}%`
    this.sliderButton.setAttribute('aria-valuenow', String(Math.round(zoom)))
    setDisabled(this.zoomOutBtn, zoom <= 0 || this._zoomRatio <= 1)
    setDisabled(this.zoomInBtn, zoom >= 100 || this._zoomRatio <= 1)
  }

  /** Follows one pointer until it is released, even outside the element. */
  private drag(element: HTMLElement, start: PointerEvent, move: (event: PointerEvent) => void): void {
    if (start.button !== 0 || !start.isPrimary) return
    const controller = this.own(new AbortController())
    const { signal } = controller
    element.setPointerCapture(start.pointerId)
    listen(document, 'selectstart', (event) => event.preventDefault(), { signal })
    listen(element, 'pointermove', move, { signal })
    listen(element, 'lostpointercapture', () => controller.abort(), { signal })
  }
}

function setDisabled(button: HTMLButtonElement, isDisabled: boolean): void {
  button.classList.toggle('disable-zoom', isDisabled)
  button.ariaDisabled = String(isDisabled)
}

function innerSize(element: HTMLElement): Size {
  element.style.padding = ''
  const { paddingTop, paddingBottom, paddingLeft, paddingRight } = getComputedStyle(element)
  const sum = (...lengths: string[]) =>
    lengths.reduce((total, length) => total + Number.parseFloat(length), 0)
  return {
    w: element.clientWidth - sum(paddingLeft, paddingRight),
    h: element.clientHeight - sum(paddingTop, paddingBottom),
  }
}
