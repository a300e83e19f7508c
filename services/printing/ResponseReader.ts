import type { Image } from '@napi-rs/canvas'
import openImage from '../formats/openImage'
import ServiceFault from '../ServiceFault'
import { type DataResponse, parseWebUrl } from './requestServer'

export type Parameters = Record<string, string | number | boolean | undefined>

/** Reads responses and checks that they have the expected type. Subclasses fetch them. */
export default abstract class ResponseReader {
  constructor(private origin: string) {}

  abstract read(url: string, parameters?: Parameters): Promise<DataResponse>

  /** The path of a URL if it belongs to these services. */
  localPath(text: string): string | undefined {
    const url = parseWebUrl(text)
    return url.origin === this.origin ? url.pathname : undefined
  }

  async json<T>(url: string, parameters: Parameters = {}): Promise<T> {
    const { data } = await this.read(url, { f: 'json', ...parameters })
    let response: T & { error?: { message?: string } }
    try {
      response = JSON.parse(data.toString())
    } catch {
      throw new ServiceFault(400, 'Its server returned an unexpected response.')
    }
    if (response?.error)
      throw new ServiceFault(400, response.error.message || 'Its server refused the request.')
    return response
  }

  async readImage(url: string, parameters: Parameters = {}): Promise<Image> {
    const { type, data } = await this.read(url, parameters)
    const isImage = /^image\//i.test(type)
    const image = isImage && (await openImage(data))
    if (image) return image
    const [, message] = /"message"\s*:\s*"([^"\\]+)"/.exec(data.subarray(0, 2000).toString()) ?? []
    throw new ServiceFault(400, message ?? 'Its server didn’t return an image.')
  }
}
