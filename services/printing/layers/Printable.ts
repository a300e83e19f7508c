import type { Image, SKRSContext2D } from '@napi-rs/canvas'
import type { LocaleOptions } from '../../../rules/texts/formats'
import type { ServiceEntry } from '../../catalog/types'
import type Database from '../../database/Database'
import type { DrawnLayer } from '../../maps/drawing/paintLayers'
import type { DrawingInfo, MapSymbol } from '../../maps/drawing/types'
import type { View } from '../../maps/readMap'
import type { LayerJson } from '../definition'
import type ResponseReader from '../ResponseReader'

/** What the services provide for a print. */
export interface PrintServices {
  database: Database
  reader: ResponseReader
  /** A published service by its name. */
  findService(name: string, isHosted: boolean): Promise<ServiceEntry | undefined>
  /** Adds a message about the progress. */
  info(text: string): void
  /** Adds a warning about something that differs from the request. */
  warn(text: string): void
}

/** What layers need to draw themselves. */
export interface Print extends PrintServices {
  view: View
  time?: [from: number | null, to: number | null]
  localeOptions: LocaleOptions
}

export interface LegendItem {
  label: string
  /** A symbol, or an image of one. */
  symbol?: MapSymbol
  drawingInfo?: DrawingInfo
  imageData?: string
  /** The opacity of the layer. */
  opacity?: number
  /** The values that the symbol stands for. Undefined for the symbol of all other values. */
  values?: unknown[]
  /** An image of a whole legend, with its own size and text. */
  image?: Image
}

/** A sublayer in the legend. Its name is omitted if it's the same as the layer's. */
export interface LegendGroup {
  id?: number | string
  name: string
  /** What all symbols have in common, such as the value of a dot. */
  note?: string
  items: LegendItem[]
}

/** A layer that is ready to be drawn, with the data that it needs. */
export interface Printable {
  /** Paints in pixels of the view. */
  paint(context: SKRSContext2D): Promise<void> | void
  /** The painted layers that have labels, which are drawn above all layers except sketches. */
  labeledLayers?: DrawnLayer[]
  legend?(): Promise<LegendGroup[]> | LegendGroup[]
  /** The source of the data. */
  source?: string
  /** The opacity if the layer is transparent. It applies to the legend, too. */
  opacity?: number
  /** Whether features may be missing on the sheet. */
  isIncomplete?: boolean
}

/** Makes layers of one type printable, and returns undefined for other types. */
export type PrepareLayer = (layer: LayerJson, print: Print) => Promise<Printable | undefined> | undefined
