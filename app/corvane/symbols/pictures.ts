import type { SymbolJSON } from './MapSymbol'

/** A picture travels inside the symbol where the services know it by a short name only. */
export function pictureFromJson({ url, imageData, contentType }: SymbolJSON): string {
  return imageData ? `data:${contentType || 'image/png'};base64,${imageData}` : String(url ?? '')
}

export function pictureToJson(url: string) {
  const [, contentType, imageData] = /^data:([^;,]+);base64,(.*)$/s.exec(url) ?? []
  return imageData ? { imageData, contentType } : { url }
}
