import registry from 'toolkit/registry'
import type { ConfigElement, Manifest, WidgetElement } from './AppConfig'
import BaseWidget from './BaseWidget'
import BaseWidgetPanel from './BaseWidgetPanel'
import shared from './shared/utils'

/** The hooks that were called on test widgets and panels, in order. */
export const hookCalls: string[] = []

const hooks = [
  'startup',
  'onOpen',
  'onClose',
  'onActive',
  'onDeActive',
  'onMinimize',
  'onMaximize',
  'onNormalize',
]

/** Logs each call of an object's hooks, with its ID. */
function logHooks<T extends { id: string }>(object: T): T {
  for (const hook of hooks) {
    const original = (object as Record<string, unknown>)[hook] as () => void
    Object.assign(object, {
      [hook]() {
        hookCalls.push(`${object.id} ${hook}`)
        original.call(object)
      },
    })
  }
  return object
}

class TestWidget extends BaseWidget {
  override postCreate(): void {
    logHooks(this)
    if (this.config['fails'])
      this.onOpen = () => {
        throw new Error('This widget fails to open.')
      }
  }
}

class TestPanel extends BaseWidgetPanel {
  constructor(options: ConstructorParameters<typeof BaseWidgetPanel>[0]) {
    super(options)
    logHooks(this)
  }
}

registry.add({
  'widgets/Trial/Widget': async () => ({ default: TestWidget }),
  'themes/Trial/panels/Trial/Panel': async () => ({ default: TestPanel }),
})

/** A complete element, as if its manifest had been read. */
export function makeTestWidget(id: string, overrides: Partial<WidgetElement> = {}): WidgetElement {
  const noFlags = Object.fromEntries(shared.widgetProperties.map((name) => [name, false]))
  const manifest = { name: 'Trial', version: '1.0', properties: noFlags } as unknown as Manifest
  return {
    id,
    uri: 'widgets/Trial/Widget',
    name: 'Trial',
    gid: 'widgetPool',
    visible: true,
    version: '1.0',
    config: {},
    ...noFlags,
    inPanel: true,
    manifest,
    ...overrides,
  }
}

/** Puts an element in a panel that fades for this many milliseconds. */
export function withTestPanel<T extends ConfigElement>(element: T, animationDuration = 0): T {
  const options = { openAnimation: 'fadeIn', closeAnimation: 'fadeOut', animationDuration }
  return { ...element, panel: { uri: 'themes/Trial/panels/Trial/Panel', position: { zIndex: 7 }, options } }
}
