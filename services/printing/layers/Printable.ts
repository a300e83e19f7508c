import type { Image, SKRSContext2D } from '@napi-rs/canvas'
import type { LocaleOptions } from '../../../rules/texts/formats'
import type { ServiceEntry } from '../../catalog/types'
import type Database from '../../database/Database'
import type { DrawnLayer } from '../../maps/drawing/paintLayers'
import type { DrawingInfo, MapSymbol } from '../../maps/drawing/types'
import type { View } from '../../maps/readMap'
import type AnswerReader from '../AnswerReader'
import type { LayerJson } from '../definition'

/** What the services do for a print. */
export interface Help {
  database: Database
  reader: AnswerReader
  /** A published service by its name. */
  service(name: string, isHosted: boolean): Promise<ServiceEntry | undefined>
  /** Tells those who wait how far it is, and afterwards what happened. */
  say(text: string): void
  /** Tells what isn't as it was asked for. */
  warn(text: string): void
}

/** What layers are drawn with. */
export interface Print extends Help {
  view: View
  time?: [from: number | null, to: number | null]
  localeOptions: LocaleOptions
}

export interface LegendItem {
  label: string
  /** A symbol, or a picture of one. */
  symbol?: MapSymbol
  drawingInfo?: DrawingInfo
  imageData?: string
  /** That of its layer. */
  opacity?: number
  /** The values that it stands for; none for all others. */
  values?: unknown[]
  /** A whole legend, in a size and with words of its own. */
  picture?: Image
}

/** A sublayer in the legend; its name is left out where it is the layer's own. */
export interface LegendGroup {
  id?: number | string
  name: string
  /** What all symbols have in common. */
  note?: string
  items: LegendItem[]
}

/** A layer whose data are known as far as needed, ready to be drawn. */
export interface Printable {
  /** In pixels of the view. */
  paint(context: SKRSContext2D): Promise<void> | void
  /** What it has painted that bears texts, which stand above the layers. */
  named?: DrawnLayer[]
  legend?(): Promise<LegendGroup[]> | LegendGroup[]
  /** Whose data it shows. */
  source?: string
  /** Where it isn't drawn in full colours; those of the legend are as faint. */
  opacity?: number
  /** Whether the sheet shows places of which it knows nothing. */
  isIncomplete?: boolean
}

/** Makes a layer of one kind printable; nothing where it is of another kind. */
export type Kind = (layer: LayerJson, print: Print) => Promise<Printable | undefined> | undefined
