import type { SymbolJSON } from './MapSymbol'

/** The URL of a symbol's image. If the symbol contains the image, its `url` may only be a name within the service. */
export function imageUrlFromJson({ url, imageData, contentType }: SymbolJSON): string {
  return imageData ? `data:${contentType || 'image/png'};base64,${imageData}` : String(url ?? '')
}

export function imageUrlToJson(url: string) {
  const [, contentType, imageData] = /^data:([^;,]+);base64,(.*)$/s.exec(url) ?? []
  return imageData ? { imageData, contentType } : { url }
}
