import { fieldsToRead } from '../../rules/fields/getCodedValueName'
import { labelFields } from '../../rules/labels/readLabel'
import isInScale from '../../rules/scales/isInScale'
import type { LocaleOptions } from '../../rules/texts/formats'
import { type LoadedLayer, radiusOf } from './drawing/paintLayers'
import type { Records } from './drawing/records'
import { fieldsOf, sizesOf, symbolsOf, weightFieldOf } from './drawing/rendering'
import type { DrawingInfo } from './drawing/types'
import readLocaleOptions from './readLocaleOptions'
import { type Box, type View, worldWidthOf } from './readMap'
import type { ReadRecords, Time } from './readRecords'
import type { SelectedLayer } from './selectLayers'

export interface ImageRequest {
  view: View
  /** Topmost first. */
  layers: SelectedLayer[]
  time?: Time
  localeOptions?: LocaleOptions
}

/** Reads all data that an image shows. */
export default function readLayers(
  { view, layers, time, localeOptions = readLocaleOptions() }: ImageRequest,
  read: ReadRecords,
): Promise<LoadedLayer[]> {
  return Promise.all(
    layers
      .filter(({ drawingInfo }) => drawingInfo.renderer)
      .map(async (selected) => {
        const labelingInfo = selected.drawingInfo.labelingInfo?.filter((label) =>
          isInScale(view.scale, label),
        )
        const drawingInfo = { ...selected.drawingInfo, labelingInfo }
        const { fields, typeIdField, types, geometryType } = selected.layer
        return {
          drawingInfo,
          fieldInfo: labelingInfo?.length ? { fields, typeIdField, types } : {},
          localeOptions,
          hasPoints: geometryType === 'corvaneGeometryPoint',
          keepsOrder: selected.keepsOrder,
          worlds: await readWorlds(selected, drawingInfo, view, time, read),
        }
      }),
  )
}

async function readWorlds(
  selected: SelectedLayer,
  drawingInfo: DrawingInfo,
  view: View,
  time: ImageRequest['time'],
  read: ReadRecords,
) {
  const { renderer, labelingInfo } = drawingInfo
  const fields = [...fieldsOf(renderer!), ...fieldsToRead(labelFields(labelingInfo), selected.layer)]
  const margin = marginOf(drawingInfo, view.scale) * (view.dpi / 72)
  const worlds: { box: Box; shift: number; records: Records }[] = []
  for (const { box, shift } of worldsOf(expandBox(view, margin), view)) {
    // All copies of the world between the first and the last are complete, so their records are the same.
    const last = worlds.at(-1)
    const records =
      last?.box.join() === box.join()
        ? last.records
        : await read(selected, {
            box,
            srid: view.reference.srid,
            fields,
            weightField: weightFieldOf(renderer!),
            time,
            // The size of a screen pixel, even for prints with finer pixels: they don't show more features.
            pixelSize: (Math.max(1, view.dpi / 96) * (view.box[2] - view.box[0])) / view.width,
            // Heat maps count all points, and where small markers can be on top of large ones, both are visible.
            includesHidden: renderer!.type === 'heatmap' || selected.keepsOrder,
          })
    worlds.push({ box, shift, records })
  }
  return worlds
}

/** How far outside the image to read, because symbols there reach into it. Enormous ones may be cut off. */
function marginOf({ renderer }: DrawingInfo, scale: number): number {
  const radii = symbolsOf(renderer!).map((symbol) => (symbol ? radiusOf(symbol) : 0))
  return Math.min(200, Math.max(2, 3 * (renderer!.blurRadius ?? 0), ...sizesOf(renderer!, scale), ...radii))
}

function expandBox({ box, width }: View, pixels: number): Box {
  const margin = (pixels * (box[2] - box[0])) / width
  return [box[0] - margin, box[1] - margin, box[2] + margin, box[3] + margin]
}

/** The parts of a box in each copy of the world, which repeats beyond the date line. */
function worldsOf(box: Box, { reference }: View): { box: Box; shift: number }[] {
  const worldWidth = worldWidthOf(reference)
  if (!worldWidth) return [{ box, shift: 0 }]
  const worlds: { box: Box; shift: number }[] = []
  for (
    let copy = Math.floor((box[0] + worldWidth / 2) / worldWidth);
    copy <= Math.floor((box[2] + worldWidth / 2) / worldWidth);
    copy++
  ) {
    const left = Math.max(box[0] - copy * worldWidth, -worldWidth / 2)
    const right = Math.min(box[2] - copy * worldWidth, worldWidth / 2)
    if (right > left) worlds.push({ box: [left, box[1], right, box[3]], shift: copy * worldWidth })
  }
  return worlds
}
