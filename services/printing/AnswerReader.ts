import type { Image } from '@napi-rs/canvas'
import openPicture from '../formats/openPicture'
import ServiceFault from '../ServiceFault'
import { type Answer, addressOf } from './askServer'

export type Parameters = Record<string, string | number | boolean | undefined>

/** Reads responses and checks that they have the expected type. Subclasses fetch them. */
export default abstract class AnswerReader {
  constructor(private origin: string) {}

  abstract read(address: string, parameters?: Parameters): Promise<Answer>

  /** The path of a URL if it belongs to these services. */
  ownPath(address: string): string | undefined {
    const url = addressOf(address)
    return url.origin === this.origin ? url.pathname : undefined
  }

  async json<T>(address: string, parameters: Parameters = {}): Promise<T> {
    const { data } = await this.read(address, { f: 'json', ...parameters })
    let answer: T & { error?: { message?: string } }
    try {
      answer = JSON.parse(data.toString())
    } catch {
      throw new ServiceFault(400, 'Its server returned an unexpected response.')
    }
    if (answer?.error) throw new ServiceFault(400, answer.error.message || 'Its server refused the request.')
    return answer
  }

  async picture(address: string, parameters: Parameters = {}): Promise<Image> {
    const { type, data } = await this.read(address, parameters)
    const isPicture = /^image\//i.test(type)
    const picture = isPicture && (await openPicture(data))
    if (picture) return picture
    const [, message] = /"message"\s*:\s*"([^"\\]+)"/.exec(data.subarray(0, 2000).toString()) ?? []
    throw new ServiceFault(400, message ?? 'Its server didn’t return an image.')
  }
}
