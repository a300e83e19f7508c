import { escapeXml } from './xml'

/** An error that a WMS returns instead of an image. */
export default class WmsFault extends Error {
  constructor(
    message: string,
    readonly code = '',
  ) {
    super(message)
  }

  toXml(version: string): string {
    const code = this.code && ` code="${this.code}"`
    const isVersion11 = version.startsWith('1.1')
    const root = isVersion11
      ? '<ServiceExceptionReport version="1.1.1">'
      : '<ServiceExceptionReport version="1.3.0" xmlns="http://www.opengis.net/ogc">'
    return `<?xml version="1.0" encoding="UTF-8"?>\n${root}<ServiceException${code}>${escapeXml(this.message)}</ServiceException></ServiceExceptionReport>`
  }
}
