import showMarkup from 'toolkit/showMarkup'
import BaseResultRenderer, { type RendererArguments } from '../BaseResultRenderer'

interface MessageArguments extends RendererArguments {
  /** HTML, which will be sanitized. */
  message: string
}

/** Shows a result as text. */
class MessageRenderer extends BaseResultRenderer {
  constructor(given: MessageArguments, baseClass: string) {
    super(given, { baseClass })
    showMarkup(this.domNode, given.message)
  }
}

export class SimpleResultRenderer extends MessageRenderer {
  constructor(given: MessageArguments) {
    super(given, 'kesto-gp-renderer-simple')
  }
}

export class UnsupportRenderer extends MessageRenderer {
  constructor(given: MessageArguments) {
    super(given, 'kesto-gp-renderer-unsupport')
  }
}

export class ErrorResultRenderer extends MessageRenderer {
  constructor(given: MessageArguments) {
    super(given, 'kesto-gp-renderer-error')
  }
}
