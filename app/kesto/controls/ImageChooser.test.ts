import freshPage, { setDirection } from 'kesto/testPage'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import CropImage from './_CropImage'
import ImageChooser, { type ImageChooserOptions } from './ImageChooser'
import { coverSize, fitCropWindow } from './imageChooser/cropping'

let layout: HTMLElement
beforeEach(() => (layout = freshPage()))
afterEach(() => setDirection('ltr'))

/** An image whose left half is red and whose right half is blue. */
async function makeImage(width: number, height: number, type = 'image/png'): Promise<File> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')!
  for (const [i, color] of ['#f00', '#00f'].entries()) {
    context.fillStyle = color
    context.fillRect((i * width) / 2, 0, width / 2, height)
  }
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type))
  return new File([blob!], 'picture', { type })
}

function show(options: ImageChooserOptions) {
  const chooser = new ImageChooser({ defaultSelfSrc: 'images/shortcut.png', ...options }).placeAt(layout)
  const selectFile = (file: File) => {
    const files = new DataTransfer()
    files.items.add(file)
    chooser.fileNode.files = files.files
    chooser.fileNode.dispatchEvent(new Event('change'))
  }
  return { chooser, selectFile }
}

async function colorsOf(url: string) {
  const image = Object.assign(new Image(), { src: url })
  await image.decode()
  const { naturalWidth: width, naturalHeight: height } = image
  const context = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!
  context.drawImage(image, 0, 0)
  const colorAt = (x: number) => [...context.getImageData(x, height / 2, 1, 1).data]
  return { size: [width, height], left: colorAt(1), right: colorAt(width - 2) }
}

it('the crop window fits into the available space, and the image covers the window', () => {
  expect(fitCropWindow({ w: 400, h: 300 }, 100 / 60)).toEqual({ w: 394.53125, h: 236.71875 })
  expect(fitCropWindow({ w: 600, h: 300 }, 100 / 60)).toEqual({ w: 500, h: 300 })
  for (const image of [
    { w: 1000, h: 10 },
    { w: 10, h: 1000 },
    { w: 333, h: 331 },
    { w: 120, h: 121 },
  ]) {
    const cover = coverSize(image, { w: 394.53125, h: 236.71875 })
    expect(cover.w).toBeGreaterThan(394.5)
    expect(cover.h).toBeGreaterThan(236.7)
    expect(cover.w / cover.h).toBeCloseTo(image.w / image.h)
  }
})

it('crops the selected part out of the original image', async () => {
  const { chooser, selectFile } = show({ cropImage: true, showSelfImg: true })
  const change = vi.fn()
  chooser.on('image-change', change)
  expect(chooser.imageData).toBe('images/shortcut.png')
  selectFile(await makeImage(4000, 2000))
  const ok = page.getByRole('button', { name: 'OK' })
  await expect.element(ok).toBeVisible()
  for (let i = 0; i < 5; i++) await page.getByRole('button', { name: 'Zoom in' }).click()
  await ok.click()
  const cropped = await colorsOf(chooser.imageData)
  expect(cropped).toEqual({ size: [100, 60], left: [255, 0, 0, 255], right: [0, 0, 255, 255] })
  expect(change).toHaveBeenCalledExactlyOnceWith(chooser.imageData)
  await expect.element(ok).not.toBeInTheDocument()

  selectFile(await makeImage(4000, 2000))
  const cropWindow = page.getByRole('group', { name: 'Crop area' })
  await expect.element(cropWindow).toBeVisible()
  for (let i = 0; i < 5; i++) await page.getByRole('button', { name: 'Zoom in' }).click()
  const { left, top } = cropWindow.element().getBoundingClientRect()
  const dispatchPointer = (type: string, x: number) =>
    cropWindow
      .element()
      .dispatchEvent(
        new PointerEvent(type, { pointerId: 1, isPrimary: true, clientX: left + x, clientY: top + 9 }),
      )
  // Synthetic pointers can't be captured.
  vi.spyOn(cropWindow.element(), 'setPointerCapture').mockImplementation(() => {})
  dispatchPointer('pointerdown', 9)
  dispatchPointer('pointermove', 4009)
  dispatchPointer('lostpointercapture', 4009)
  dispatchPointer('pointermove', 9)
  await ok.click()
  expect(await colorsOf(chooser.imageData)).toMatchObject({ left: [255, 0, 0, 255], right: [255, 0, 0, 255] })
})

it.each(['ltr', 'rtl'] as const)(
  'the image covers the crop window at every zoom level, %s',
  async (direction) => {
    setDirection(direction)
    const container = document.createElement('div')
    container.style.cssText = 'width: 440px; height: 400px'
    layout.append(container)
    const imageSrc = URL.createObjectURL(await makeImage(1200, 900))
    const view = new CropImage({ imageSrc, realWidth: 100, realHeight: 60 }).placeAt(container)
    await new Promise((resolve) => view.once('ready', resolve))
    const { idealWidth: w, idealHeight: h } = view
    const start = view.getImageSize()
    expect(view.getCropSize()).toEqual({ l: (start.w - w) / 2, t: (start.h - h) / 2, w, h })
    const isDisabled = () => [view.zoomOutBtn, view.zoomInBtn].map((button) => button.ariaDisabled)
    expect(isDisabled()).toEqual(['true', 'false'])
    view._onZoomInClick()
    expect(view._latestPercentage).toBe(direction === 'rtl' ? 80 : 20)
    for (let i = 0; i < 4; i++) view._onZoomInClick()
    expect(isDisabled()).toEqual(['false', 'true'])
    expect(view.getImageSize()).toEqual({ w: expect.closeTo(1200), h: expect.closeTo(900) })
    // Zooming keeps the center.
    const crop = view.getCropSize()
    expect((crop.l + w / 2) / 1200).toBeCloseTo(0.5)
    view._resetImagePosition(-5000, -5000)
    expect(view.getCropSize()).toMatchObject({ l: expect.closeTo(1200 - w), t: expect.closeTo(900 - h) })
    for (let i = 0; i < 5; i++) {
      view._onZoomOutClick()
      const [image, { l, t }] = [view.getImageSize(), view.getCropSize()]
      for (const gap of [-l, -t, l + w - image.w, t + h - image.h]) expect(gap).toBeLessThan(0.001)
    }
    expect(view.getImageSize()).toEqual({ w: expect.closeTo(start.w), h: expect.closeTo(start.h) })
  },
)

it.each<[string, () => Promise<File>, boolean, string]>([
  ['too small', () => makeImage(99, 59), true, 'at least 100 × 60 pixels'],
  ['not an image', async () => new File(['?'], 'a.png', { type: 'image/png' }), true, "can't be read"],
  ['not an image', async () => new File(['?'], 'a.png', { type: 'image/png' }), false, "can't be read"],
  [
    'of an unsupported type',
    async () => new File(['<svg/>'], 'a', { type: 'image/svg+xml' }),
    false,
    'GIF, JPEG, PNG',
  ],
])('refuses a file that is %s', async (_, make, cropImage, message) => {
  const { chooser, selectFile } = show({ cropImage })
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  selectFile(await make())
  const box = page.getByRole('alertdialog')
  await expect.element(box).toHaveTextContent(message)
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await userEvent.click(box.getByRole('button', { name: 'OK' }))
  expect(chooser.imageData).toBe('images/shortcut.png')
  error.mockRestore()
})
