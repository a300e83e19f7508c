import { type Canvas, createCanvas, PDFDocument, type SKRSContext2D, SvgExportFlag } from '@napi-rs/canvas'
import encode from '../maps/encode'
import ServiceFault from '../ServiceFault'
import encodePalette from './encodePalette'
import { withResolution } from './resolution'

export const formats = ['PDF', 'PNG32', 'PNG8', 'JPG', 'GIF', 'SVG'] as const
export type Format = (typeof formats)[number]

/** A sheet of paper, or a part of one. Its size and everything painted on it are in points. */
export interface Page {
  width: number
  height: number
  paint(context: SKRSContext2D): Promise<void>
}

export interface Document {
  title: string
  author: string
  /** Dots per inch. */
  dpi: number
  pages: Page[]
}

const contentTypes: Record<Format, string> = {
  PDF: 'application/pdf',
  PNG32: 'image/png',
  PNG8: 'image/png',
  JPG: 'image/jpeg',
  GIF: 'image/gif',
  SVG: 'image/svg+xml',
}
const maxPixels = 60_000_000
const screenDpi = 96

/** Whether a format stores lines and letters as vectors. Only its images have a resolution. */
export function isVectorFormat(format: Format): boolean {
  return format === 'PDF' || format === 'SVG'
}

/** The highest possible resolution for a page, in dots per inch. */
export function maxDpiFor({ width, height }: { width: number; height: number }): number {
  return Math.floor(72 * Math.sqrt(maxPixels / (width * height)))
}

export function checkSize(width: number, height: number, dpi: number) {
  if (width * height * (dpi / 72) ** 2 <= maxPixels) return
  throw new ServiceFault(400, 'The map is too large to print. Use a smaller size or fewer dots per inch.')
}

/** Image formats have only one page, so the others follow below the first. */
export default async function drawPages(document: Document, format: Format) {
  const data = format === 'PDF' ? await drawPdf(document) : await drawImage(document, format)
  return { type: contentTypes[format], data }
}

async function drawPdf({ title, author, pages }: Document): Promise<Buffer> {
  const pdf = new PDFDocument({ title, author, compressionLevel: 6 })
  for (const { width, height, paint } of pages) {
    await paint(pdf.beginPage(width, height) as SKRSContext2D)
    pdf.endPage()
  }
  return pdf.close()
}

async function drawImage({ dpi, pages }: Document, format: Format): Promise<Buffer> {
  const renderDpi = format === 'SVG' ? screenDpi : dpi
  const toPixels = (points: number) => Math.round((points * renderDpi) / 72)
  const width = Math.max(...pages.map((page) => toPixels(page.width)))
  const height = pages.reduce((sum, page) => sum + toPixels(page.height), 0)
  checkSize(width, height, 72)
  const svgCanvas = format === 'SVG' && createCanvas(width, height, SvgExportFlag.ConvertTextToPaths)
  const canvas = svgCanvas || createCanvas(width, height)
  const context = canvas.getContext('2d')
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  let top = 0
  for (const page of pages) {
    context.save()
    context.translate(0, top)
    context.scale(renderDpi / 72, renderDpi / 72)
    await page.paint(context)
    context.restore()
    top += toPixels(page.height)
  }
  return svgCanvas ? svgCanvas.getContent() : encodeAs(canvas as Canvas, format, dpi)
}

async function encodeAs(canvas: Canvas, format: Format, dpi: number): Promise<Buffer> {
  if (format === 'GIF') return canvas.encode('gif')
  if (format === 'PNG8') return withResolution(await encodePalette(canvas), dpi)
  return withResolution(await encode(canvas, format === 'JPG' ? 'image/jpeg' : 'image/png'), dpi)
}
