import { after } from 'toolkit/aspect'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import showMapNotice from '../../../map/showMapNotice'
import jsapi from '../../../nls/jsapi'
import { type DrawType, drawModes, nextStep } from '../../../toolbars/draw/types'
import type EditorSettings from '../EditorSettings'

/**
 * Explains at the bottom of the map how to draw by touch or keyboard, because there is no pointer to show a tooltip at.
 * If a tool was activated by keyboard, moves the focus to the map.
 */
export default function showDrawingHints({ drawToolbar, map }: EditorSettings): Handle {
  let notice: Handle | undefined
  const remove = () => notice?.remove()
  return handles(
    after(drawToolbar, 'onActivate', (type) => {
      remove()
      const isByKeyboard = !!document.activeElement?.matches(':focus-visible')
      const text = isByKeyboard ? getKeyboardHint(type) : getTouchHint(type)
      if (!text) return
      notice = showMapNotice(map, text, { isStatus: true })
      if (isByKeyboard) map.surface.focus({ preventScroll: true })
    }),
    after(drawToolbar, 'onDeactivate', remove),
    { remove },
  )
}

/** Empty for tools that draw by dragging, which doesn't work with a keyboard. */
function getKeyboardHint(type: DrawType): string {
  const { NLS_enterCorners, NLS_enterPlace } = jsapi.widgets.editor
  return { click: NLS_enterPlace, shape: NLS_enterPlace, clicks: NLS_enterCorners, drag: '' }[drawModes[type]]
}

function getTouchHint(type: DrawType): string {
  const mode = drawModes[type]
  if (mode === 'click' || !matchMedia('(pointer: coarse)').matches) return ''
  const needsCorners = mode === 'clicks' && type !== 'multipoint'
  return needsCorners ? jsapi.widgets.editor.NLS_tapCorners : jsapi.toolbars.draw[nextStep(type, 1)]
}
