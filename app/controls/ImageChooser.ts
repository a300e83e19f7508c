import ImageChooser from 'kesto/controls/ImageChooser'
import type { Section } from '../controls'

/** An image to move and zoom: a sheet with a pattern. */
async function drawSheet(width: number, height: number): Promise<File> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')!
  for (let x = 0; x < width; x += 100)
    for (let y = 0; y < height; y += 100) {
      context.fillStyle = `hsl(${(x / width) * 300} 60% ${30 + (y / height) * 50}%)`
      context.fillRect(x, y, 96, 96)
    }
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, ImageChooser.PNG))
  return new File([blob!], 'sheet.png', { type: ImageChooser.PNG })
}

export default ((show, open) => {
  const defaultSelfSrc = 'images/shortcut.png'
  const chooser = show('cropped', new ImageChooser({ cropImage: true, showSelfImg: true, defaultSelfSrc }))
  show('not cropped', new ImageChooser({ showSelfImg: true, defaultSelfSrc }))
  show('disabled', new ImageChooser({ showSelfImg: true, defaultSelfSrc })).disabled = true
  for (const [width, height] of [
    [1600, 1000],
    [600, 1400],
    [60, 40],
  ] as const) {
    open(`${width} × ${height} pixels`, async () => {
      const files = new DataTransfer()
      files.items.add(await drawSheet(width, height))
      chooser.fileNode.files = files.files
      chooser.fileNode.dispatchEvent(new Event('change'))
    })
  }
}) satisfies Section
