import { fieldsToRead } from '../../rules/fields/codeName'
import { labelFields } from '../../rules/labels/readLabel'
import isInScale from '../../rules/scales/isInScale'
import type { LocaleOptions } from '../../rules/texts/formats'
import type { ChosenLayer } from './chooseLayers'
import { type ReadLayer, reachOf } from './drawing/paintLayers'
import type { Records } from './drawing/records'
import { fieldsOf, sizesOf, symbolsOf, weightField } from './drawing/rendering'
import type { DrawingInfo } from './drawing/types'
import readLocaleOptions from './readLocaleOptions'
import { type Box, type View, worldOf } from './readMap'
import type { ReadRecords, Time } from './readRecords'

export interface Picture {
  view: View
  /** Topmost first. */
  layers: ChosenLayer[]
  time?: Time
  localeOptions?: LocaleOptions
}

/** Reads all data that an image shows. */
export default function readLayers(
  { view, layers, time, localeOptions = readLocaleOptions() }: Picture,
  read: ReadRecords,
): Promise<ReadLayer[]> {
  return Promise.all(
    layers
      .filter(({ drawingInfo }) => drawingInfo.renderer)
      .map(async (chosen) => {
        const labelingInfo = chosen.drawingInfo.labelingInfo?.filter((label) => isInScale(view.scale, label))
        const drawingInfo = { ...chosen.drawingInfo, labelingInfo }
        const { fields, typeIdField, types, geometryType } = chosen.layer
        return {
          drawingInfo,
          described: labelingInfo?.length ? { fields, typeIdField, types } : {},
          localeOptions,
          hasPoints: geometryType === 'corvaneGeometryPoint',
          isInOrder: chosen.isInOrder,
          worlds: await readWorlds(chosen, drawingInfo, view, time, read),
        }
      }),
  )
}

async function readWorlds(
  chosen: ChosenLayer,
  drawingInfo: DrawingInfo,
  view: View,
  time: Picture['time'],
  read: ReadRecords,
) {
  const { renderer, labelingInfo } = drawingInfo
  const fields = [...fieldsOf(renderer!), ...fieldsToRead(labelFields(labelingInfo), chosen.layer)]
  const margin = marginOf(drawingInfo, view.scale) * (view.dpi / 72)
  const worlds: { box: Box; shift: number; records: Records }[] = []
  for (const { box, shift } of worldsOf(grown(view, margin), view)) {
    // All copies of the world between the first and the last are complete, so their records are the same.
    const last = worlds.at(-1)
    const records =
      last?.box.join() === box.join()
        ? last.records
        : await read(chosen, {
            box,
            srid: view.reference.srid,
            fields,
            weight: weightField(renderer!),
            time,
            // The size of a screen pixel, even for prints with finer pixels: they don't show more features.
            pixel: (Math.max(1, view.dpi / 96) * (view.box[2] - view.box[0])) / view.width,
            // Heat maps count all points, and where small markers can be on top of large ones, both are visible.
            isWhole: renderer!.type === 'heatmap' || chosen.isInOrder,
          })
    worlds.push({ box, shift, records })
  }
  return worlds
}

/** How far outside the image to read, because symbols there reach into it. Enormous ones may be cut off. */
function marginOf({ renderer }: DrawingInfo, scale: number): number {
  const reaches = symbolsOf(renderer!).map((symbol) => (symbol ? reachOf(symbol) : 0))
  return Math.min(200, Math.max(2, 3 * (renderer!.blurRadius ?? 0), ...sizesOf(renderer!, scale), ...reaches))
}

function grown({ box, width }: View, pixels: number): Box {
  const margin = (pixels * (box[2] - box[0])) / width
  return [box[0] - margin, box[1] - margin, box[2] + margin, box[3] + margin]
}

/** The parts of a box in each copy of the world, which repeats beyond the date line. */
function worldsOf(box: Box, { reference }: View): { box: Box; shift: number }[] {
  const round = worldOf(reference)
  if (!round) return [{ box, shift: 0 }]
  const worlds: { box: Box; shift: number }[] = []
  for (
    let turn = Math.floor((box[0] + round / 2) / round);
    turn <= Math.floor((box[2] + round / 2) / round);
    turn++
  ) {
    const left = Math.max(box[0] - turn * round, -round / 2)
    const right = Math.min(box[2] - turn * round, round / 2)
    if (right > left) worlds.push({ box: [left, box[1], right, box[3]], shift: turn * round })
  }
  return worlds
}
