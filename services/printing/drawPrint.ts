import type { SKRSContext2D } from '@napi-rs/canvas'
import { type LocaleOptions, numberFormat } from '../../rules/texts/formats'
import isRightToLeft from '../../rules/texts/isRightToLeft'
import readLocaleOptions from '../maps/readLocaleOptions'
import ServiceFault from '../ServiceFault'
import { type Definition, type LayoutOptions, layersOf } from './definition'
import type { PrintServices } from './layers/Printable'
import { hasText, type Layout, mirrorLayout, type Rectangle } from './layouts'
import { createLegendPages, drawLegend, placeLegend } from './legend'
import MapLayers from './MapLayers'
import drawNorthArrow from './northArrow'
import { writeMissing, writeSources } from './notes'
import drawPages, { checkSize, type Format, isVectorFormat, maxDpiFor, type Page } from './pages'
import placeMap, { type PlacedMap } from './placeMap'
import drawScaleBar from './scaleBar'
import { fill, readTexts, type SheetTexts } from './sheetTexts'
import { type Box, millimeter, writeText } from './typeset'

/** Dots per inch for parts that can't be drawn as vectors. Very large sheets have fewer. */
const printDpi = 200
const defaultDpi = 96
const defaultSize = [800, 1100]
const ink = '#1d2126'

/** Draws a map on a sheet, or only the map if there is no layout. */
export default async function drawPrint(
  definition: Definition,
  requestedLayout: Layout | undefined,
  format: Format,
  services: PrintServices,
) {
  const { mapOptions, layoutOptions = {} } = definition
  const localeOptions = readLocaleOptions(mapOptions.reader)
  const isMirrored = isRightToLeft(localeOptions.language)
  const layout = requestedLayout && isMirrored ? mirrorLayout(requestedLayout) : requestedLayout
  const { page, dpi } = readSize(definition, layout)
  const renderDpi = isVectorFormat(format) ? Math.max(dpi, Math.min(printDpi, maxDpiFor(page))) : dpi
  checkSize(page.width, page.height, renderDpi)
  const frame = snapToDots(layout ? boxOf(layout.map) : { left: 0, top: 0, ...page }, renderDpi)
  const toDots = (points: number) => Math.round((points * renderDpi) / 72)
  const size: [number, number] = [toDots(frame.width), toDots(frame.height)]
  const sheetTexts = readTexts(mapOptions.reader?.texts)
  const map = await placeMap(services.database, mapOptions, { size, dpi: renderDpi, roundsScale: !!layout })

  const requestedLayers = layersOf(definition)
  services.info(`Reading ${requestedLayers.length} layers.`)
  const layers = new MapLayers({
    ...services,
    view: map.view,
    time: mapOptions.time,
    localeOptions,
  })
  await layers.read(requestedLayers)
  const sources = mapOptions.showAttribution === false ? [] : layers.sources
  const texts = textsOf(layoutOptions, layout, map, layers.sources.join('; '), localeOptions)
  const showsCopyright = layout && hasText(layout, 'copyright')
  const unnamedSources = showsCopyright
    ? sources.filter((source) => !texts.copyright.includes(source))
    : sources
  // Without a layout, users may want an image without any text.
  const hasNotes = !!layout || mapOptions.showAttribution !== false
  const paintMap = async (context: SKRSContext2D) => {
    context.save()
    context.beginPath()
    context.rect(frame.left, frame.top, frame.width, frame.height)
    context.clip()
    context.translate(frame.left, frame.top)
    context.scale(72 / renderDpi, 72 / renderDpi)
    await layers.paint(context)
    context.restore()
    if (unnamedSources.length) writeSources(context, unnamedSources, frame, isMirrored)
    if (hasNotes) writeMissing(context, notesOf(layers, sheetTexts, mapOptions.reader), frame, isMirrored)
  }

  const pages: Page[] = [{ ...page, paint: paintMap }]
  if (layout) {
    const { legend } = layout
    const placedLegend =
      legend && placeLegend(await layers.legend(layoutOptions, sheetTexts), boxOf(legend.box), legend.size)
    pages[0].paint = async (context) => {
      await paintMap(context)
      context.strokeStyle = ink
      context.lineWidth = 0.6
      context.strokeRect(frame.left, frame.top, frame.width, frame.height)
      if (placedLegend) await drawLegend(context, placedLegend, boxOf(legend.box), isMirrored)
      drawMapElements(context, layout, map, texts, { ...layoutOptions, sheetTexts, localeOptions })
    }
    if (placedLegend)
      pages.push(
        ...createLegendPages(placedLegend.rest, page, {
          ...legend,
          sheetTexts,
          supportsPages: format === 'PDF',
          isMirrored,
        }),
      )
  }
  services.info('Drawing the map.')
  return drawPages({ title: texts.title || 'Map', author: texts.author, dpi, pages }, format)
}

/** In points. A layout has the size of its paper; the map alone has the requested number of dots. */
function readSize({ exportOptions }: Definition, layout: Layout | undefined) {
  const dpi = Number(exportOptions?.dpi || defaultDpi)
  if (!(dpi >= 10 && dpi <= 1200))
    throw new ServiceFault(400, 'Enter a resolution from 10 to 1200 dots per inch.')
  const [width, height] = layout
    ? layout.page.map((length) => length * millimeter)
    : (exportOptions?.outputSize ?? defaultSize).map((dots) => (Math.round(dots) * 72) / dpi)
  return { page: { width, height }, dpi }
}

interface Texts extends Record<string, string> {
  title: string
  author: string
  copyright: string
}

function textsOf(
  { titleText, authorText, copyrightText, customTextElements }: LayoutOptions,
  layout: Layout | undefined,
  { scale }: PlacedMap,
  sources: string,
  localeOptions: LocaleOptions,
): Texts {
  return {
    ...layout?.customTexts,
    ...Object.assign({}, ...(customTextElements ?? [])),
    title: titleText ?? '',
    author: authorText ?? '',
    copyright: copyrightText || sources,
    date: new Date().toLocaleDateString(localeOptions.language, {
      dateStyle: 'long',
      timeZone: localeOptions.timeZone,
    }),
    scale: `1:${numberFormat({ useGrouping: true }, localeOptions).format(Math.round(scale))}`,
  }
}

/** Some layers may have been missing on the page already. */
function notesOf(
  { missing, incomplete }: MapLayers,
  sheetTexts: SheetTexts,
  reader: Definition['mapOptions']['reader'],
): string[] {
  const missingOnPage = Array.isArray(reader?.missing) ? reader.missing.slice(0, 100).map(String) : []
  const note = (text: string, names: string[]) =>
    names.length ? [fill(text, { layers: names.join(', ') })] : []
  return [
    ...note(sheetTexts.missing, [...missingOnPage, ...missing]),
    ...note(sheetTexts.incomplete, incomplete),
  ]
}

function drawMapElements(
  context: SKRSContext2D,
  { texts = [], scaleBar, northArrow }: Layout,
  { scale, north, isScaleUniform }: PlacedMap,
  values: Texts,
  {
    scaleBarOptions = {},
    ...options
  }: LayoutOptions & { sheetTexts: SheetTexts; localeOptions: LocaleOptions },
) {
  for (const { text, box, ...style } of texts) {
    const filled = text.replace(/\{([^{}]+)\}/g, (_, name) => String(values[name] ?? ''))
    writeText(context, filled, boxOf(box), style)
  }
  if (scaleBar)
    drawScaleBar(
      context,
      boxOf(scaleBar.box),
      scaleBar.size,
      { scale, isScaleUniform, ...options },
      scaleBarOptions,
    )
  if (northArrow) drawNorthArrow(context, boxOf(northArrow.box), north)
}

function boxOf(lengths: Rectangle): Box {
  const [left, top, width, height] = lengths.map((length) => length * millimeter)
  return { left, top, width, height }
}

/** Aligns a box with whole dots, because the map would be blurred otherwise. */
function snapToDots({ left, top, width, height }: Box, dpi: number): Box {
  const snap = (points: number) => (Math.round((points * dpi) / 72) * 72) / dpi
  return {
    left: snap(left),
    top: snap(top),
    width: snap(left + width) - snap(left),
    height: snap(top + height) - snap(top),
  }
}
