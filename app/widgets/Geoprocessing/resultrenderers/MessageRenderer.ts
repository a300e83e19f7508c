import showMarkup from 'toolkit/showMarkup'
import BaseResultRenderer, { type RendererArguments } from '../BaseResultRenderer'

interface MessageArguments extends RendererArguments {
  /** HTML, which will be sanitized. */
  message: string
}

/** Shows a result as text. */
class MessageRenderer extends BaseResultRenderer {
  constructor(args: MessageArguments, baseClass: string) {
    super(args, { baseClass })
    showMarkup(this.domNode, args.message)
  }
}

export class SimpleResultRenderer extends MessageRenderer {
  constructor(args: MessageArguments) {
    super(args, 'kesto-gp-renderer-simple')
  }
}

export class UnsupportRenderer extends MessageRenderer {
  constructor(args: MessageArguments) {
    super(args, 'kesto-gp-renderer-unsupport')
  }
}

export class ErrorResultRenderer extends MessageRenderer {
  constructor(args: MessageArguments) {
    super(args, 'kesto-gp-renderer-error')
  }
}
