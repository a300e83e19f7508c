import { substitute } from 'corvane/lang'
import Control from 'toolkit/Control'
import readAsDataUrl from 'toolkit/readAsDataUrl'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import CropImage from './_CropImage'
import { cropToDataUrl } from './imageChooser/cropping'
import Message from './Message'
import Popup from './Popup'
import './css/imageChooser.css'

export interface ImageChooserOptions extends WidgetOptions {
  /** Whether the user crops the image, to `goldenWidth` by `goldenHeight` pixels. */
  cropImage?: boolean
  /** `false` makes the chooser invisible, to put it over an element that its owner shows. */
  showSelfImg?: boolean
  /** Shown until the user selects an image. */
  defaultSelfSrc?: string
  /** Accepted types; by default GIF, JPEG, and PNG. */
  format?: string[]
  /** The size of a cropped image in pixels. */
  goldenWidth?: number
  goldenHeight?: number
  /** What the image is for, as a tooltip and for screen readers. */
  label?: string
}

const template = `
<div>
  <button type="button" title="\${choose}" aria-label="\${choose}" data-attach-point="buttonNode"><img alt="" data-attach-point="selfImg"></button>
  <input type="file" hidden data-attach-point="fileNode">
</div>`

/** Loads an image from the user's computer, and lets the user crop it if `cropImage` is set. */
export default class ImageChooser extends Control<{ 'image-change': string }> {
  static readonly GIF = 'image/gif'
  static readonly JPEG = 'image/jpeg'
  static readonly PNG = 'image/png'

  declaredClass = 'kesto.controls.ImageChooser'
  /** Passes the image as a data URL. */
  onImageChange = this.hook<[imageData: string]>('image-change')
  cropImage: boolean
  showSelfImg: boolean
  defaultSelfSrc: string
  format: string[]
  goldenWidth: number
  goldenHeight: number
  buttonNode = this.attached<HTMLButtonElement>('buttonNode')
  selfImg = this.attached<HTMLImageElement>('selfImg')
  fileNode = this.attached<HTMLInputElement>('fileNode')
  #selectedImage: string | null = null
  #dialog?: Popup

  constructor(options: ImageChooserOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts: kestoNls.imageChooser, baseClass: 'kesto-image-chooser' }, node)
    applyWidgetOptions(this, options)
    const { GIF, JPEG, PNG } = ImageChooser
    this.cropImage = options.cropImage ?? false
    this.showSelfImg = options.showSelfImg ?? false
    this.defaultSelfSrc = options.defaultSelfSrc ?? ''
    this.format = options.format?.length ? options.format : [GIF, JPEG, PNG]
    this.goldenWidth = options.goldenWidth ?? 100
    this.goldenHeight = options.goldenHeight ?? 60
    if (options.label) Object.assign(this.buttonNode, { title: options.label, ariaLabel: options.label })
    this.fileNode.accept = this.format.join()
    this.selfImg.hidden = !this.showSelfImg
    if (this.cropImage)
      Object.assign(this.selfImg.style, { width: `${this.goldenWidth}px`, height: `${this.goldenHeight}px` })
    this.showImage()
    this.own({ remove: () => this.#dialog?.close() })
    this.listen(this.buttonNode, 'click', () => this.fileNode.click())
    this.listen(this.fileNode, 'change', () => {
      const file = this.fileNode.files?.[0]
      // Clear the input, so that the same file can be selected again.
      if (file) void this.loadFile(file).finally(() => (this.fileNode.value = ''))
    })
  }

  /** The selected image, or else the default one. */
  get imageData(): string {
    return this.#selectedImage ?? this.defaultSelfSrc
  }

  get disabled(): boolean {
    return this.buttonNode.disabled
  }

  set disabled(isDisabled: boolean) {
    this.buttonNode.disabled = isDisabled
  }

  setDefaultSelfSrc(url: string): void {
    this.defaultSelfSrc = url
    this.showImage()
  }

  private showImage(): void {
    if (this.imageData) this.selfImg.src = this.imageData
    else this.selfImg.removeAttribute('src')
  }

  private async loadFile(file: File): Promise<void> {
    const { notReadable = '', wrongFormat = '' } = kestoNls.imageChooser
    if (!this.format.includes(file.type)) {
      const formats = this.format.map((type) => type.replace('image/', '').toUpperCase()).join(', ')
      new Message({ text: substitute({ formats }, wrongFormat) })
      return
    }
    try {
      const dataUrl = await readAsDataUrl(file)
      if (this.destroyed) return
      if (this.cropImage) this.crop(dataUrl, file.type)
      else {
        // Decoding shows whether the file is an image, whatever its type says.
        await Object.assign(new Image(), { src: dataUrl }).decode()
        this.setImage(dataUrl)
      }
    } catch (error) {
      console.error('The image could not be read.', error)
      if (!this.destroyed) new Message({ text: notReadable })
    }
  }

  private crop(imageSrc: string, type: string): void {
    const nls = kestoNls.imageChooser
    const { goldenWidth: realWidth, goldenHeight: realHeight } = this
    const view = new CropImage({ imageSrc, realWidth, realHeight, nls })
    const applyCrop = () => {
      const size = { w: realWidth, h: realHeight }
      // Of the accepted types, only JPEG has no transparency to lose.
      const outputType = type === ImageChooser.JPEG ? type : ImageChooser.PNG
      this.setImage(cropToDataUrl(view.baseImage, view.getImageSize(), view.getCropSize(), size, outputType))
      popup.close()
    }
    const popup = new Popup({
      title: nls.crop,
      content: view,
      width: 520,
      height: 460,
      buttons: [
        { label: nls.ok ?? 'OK', onClick: applyCrop, disable: true },
        { label: nls.cancel ?? '', classNames: ['kesto-btn-vacation'] },
      ],
    })
    popup.own(view)
    view.on('ready', () => popup.enableButton(0))
    this.#dialog = popup
  }

  private setImage(dataUrl: string): void {
    if (this.destroyed) return
    this.#selectedImage = dataUrl
    this.showImage()
    this.onImageChange(dataUrl)
  }
}
