import type { SKRSContext2D } from '@napi-rs/canvas'
import { type LocaleOptions, numberFormat } from '../../rules/texts/formats'
import isRightToLeft from '../../rules/texts/isRightToLeft'
import readLocaleOptions from '../maps/readLocaleOptions'
import ServiceFault from '../ServiceFault'
import { type Definition, type LayoutOptions, layersOf } from './definition'
import type { Help } from './layers/Printable'
import { hasText, type Layout, mirrored, type Rectangle } from './layouts'
import { drawLegend, furtherLegends, placeLegend } from './legend'
import MapLayers from './MapLayers'
import drawNorthArrow from './northArrow'
import { writeMissing, writeSources } from './notes'
import drawPages, { checkSize, type Format, finestFor, isDrawing, type Page } from './pages'
import placeMap, { type PlacedMap } from './placeMap'
import drawScaleBar from './scaleBar'
import { fill, readTexts, type SheetTexts } from './sheetTexts'
import { type Box, millimetre, write } from './typeset'

/** Dots per inch for parts that can't be drawn as vectors. Very large sheets have fewer. */
const finePrint = 200
const usualDpi = 96
const usualSize = [800, 1100]
const ink = '#1d2126'

/** Draws a map on a sheet, or only the map if there is no layout. */
export default async function drawPrint(
  definition: Definition,
  given: Layout | undefined,
  format: Format,
  help: Help,
) {
  const { mapOptions, layoutOptions = {} } = definition
  const localeOptions = readLocaleOptions(mapOptions.reader)
  const isMirrored = isRightToLeft(localeOptions.language)
  const layout = given && isMirrored ? mirrored(given) : given
  const { page, dpi } = readSize(definition, layout)
  const fineness = isDrawing(format) ? Math.max(dpi, Math.min(finePrint, finestFor(page))) : dpi
  checkSize(page.width, page.height, fineness)
  const frame = onDots(layout ? boxOf(layout.map) : { left: 0, top: 0, ...page }, fineness)
  const toDots = (points: number) => Math.round((points * fineness) / 72)
  const size: [number, number] = [toDots(frame.width), toDots(frame.height)]
  const words = readTexts(mapOptions.reader?.texts)
  const map = await placeMap(help.database, mapOptions, { size, dpi: fineness, isRound: !!layout })

  const wanted = layersOf(definition)
  help.say(`Reading ${wanted.length} layers.`)
  const layers = new MapLayers({
    ...help,
    view: map.view,
    time: mapOptions.time,
    localeOptions,
  })
  await layers.read(wanted)
  const sources = mapOptions.showAttribution === false ? [] : layers.sources
  const texts = textsOf(layoutOptions, layout, map, layers.sources.join('; '), localeOptions)
  const isNamed = layout && hasText(layout, 'copyright')
  const others = isNamed ? sources.filter((source) => !texts.copyright.includes(source)) : sources
  // Without a layout, users may want an image without any text.
  const hasNotes = !!layout || mapOptions.showAttribution !== false
  const paintMap = async (context: SKRSContext2D) => {
    context.save()
    context.beginPath()
    context.rect(frame.left, frame.top, frame.width, frame.height)
    context.clip()
    context.translate(frame.left, frame.top)
    context.scale(72 / fineness, 72 / fineness)
    await layers.paint(context)
    context.restore()
    if (others.length) writeSources(context, others, frame, isMirrored)
    if (hasNotes) writeMissing(context, notesOf(layers, words, mapOptions.reader), frame, isMirrored)
  }

  const pages: Page[] = [{ ...page, paint: paintMap }]
  if (layout) {
    const { legend } = layout
    const placed =
      legend && placeLegend(await layers.legend(layoutOptions, words), boxOf(legend.box), legend.size)
    pages[0].paint = async (context) => {
      await paintMap(context)
      context.strokeStyle = ink
      context.lineWidth = 0.6
      context.strokeRect(frame.left, frame.top, frame.width, frame.height)
      if (placed) await drawLegend(context, placed, boxOf(legend.box), isMirrored)
      drawFurniture(context, layout, map, texts, { ...layoutOptions, words, localeOptions })
    }
    if (placed)
      pages.push(
        ...furtherLegends(placed.rest, page, { ...legend, words, hasPages: format === 'PDF', isMirrored }),
      )
  }
  help.say('Drawing the map.')
  return drawPages({ title: texts.title || 'Map', author: texts.author, dpi, pages }, format)
}

/** In points. A layout has the size of its paper; the map alone has the requested number of dots. */
function readSize({ exportOptions }: Definition, layout: Layout | undefined) {
  const dpi = Number(exportOptions?.dpi || usualDpi)
  if (!(dpi >= 10 && dpi <= 1200))
    throw new ServiceFault(400, 'Enter a resolution from 10 to 1200 dots per inch.')
  const [width, height] = layout
    ? layout.page.map((length) => length * millimetre)
    : (exportOptions?.outputSize ?? usualSize).map((dots) => (Math.round(dots) * 72) / dpi)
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
  words: SheetTexts,
  reader: Definition['mapOptions']['reader'],
): string[] {
  const before = Array.isArray(reader?.missing) ? reader.missing.slice(0, 100).map(String) : []
  const note = (text: string, names: string[]) =>
    names.length ? [fill(text, { layers: names.join(', ') })] : []
  return [...note(words.missing, [...before, ...missing]), ...note(words.incomplete, incomplete)]
}

function drawFurniture(
  context: SKRSContext2D,
  { texts = [], scaleBar, northArrow }: Layout,
  { scale, north, isEven }: PlacedMap,
  values: Texts,
  { scaleBarOptions = {}, ...words }: LayoutOptions & { words: SheetTexts; localeOptions: LocaleOptions },
) {
  for (const { text, box, ...style } of texts) {
    const filled = text.replace(/\{([^{}]+)\}/g, (_, name) => String(values[name] ?? ''))
    write(context, filled, boxOf(box), style)
  }
  if (scaleBar)
    drawScaleBar(context, boxOf(scaleBar.box), scaleBar.size, { scale, isEven, ...words }, scaleBarOptions)
  if (northArrow) drawNorthArrow(context, boxOf(northArrow.box), north)
}

function boxOf(lengths: Rectangle): Box {
  const [left, top, width, height] = lengths.map((length) => length * millimetre)
  return { left, top, width, height }
}

/** Aligns a box with whole dots, because the map would be blurred otherwise. */
function onDots({ left, top, width, height }: Box, dpi: number): Box {
  const snap = (points: number) => (Math.round((points * dpi) / 72) * 72) / dpi
  return {
    left: snap(left),
    top: snap(top),
    width: snap(left + width) - snap(left),
    height: snap(top + height) - snap(top),
  }
}
