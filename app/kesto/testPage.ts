import { locale } from 'toolkit/i18n'
import make from 'toolkit/make'
import texts from './nls/main.json'
import './css/kesto-theme.css'

/**
 * Sets up the page for controls of the framework that run without the application: in their tests, and on the page that
 * shows all controls. Import this before any control.
 */
Object.assign(globalThis, {
  kestoNls: texts,
  kestoConfig: {
    loadingId: 'main-loading',
    loadingImageId: 'app-loading',
    loadingGifId: 'loading-gif',
    mainPageId: 'main-page',
    layoutId: 'kesto-layout-manager',
    mapId: 'map',
    timeout: 5000,
    breakPoints: [600, 1280],
  } satisfies KestoConfig,
  appInfo: { isRunInPortal: false, isRunInMobile: false, appPath: '/' },
  queryObject: {},
  allCookies: {},
  isRTL: false,
  pfbVersion: '2.0',
})
document.body.classList.add('kesto-main-font')

/** Switches the page to the locale "ar" or "en" and its direction. */
export function setDirection(direction: 'ltr' | 'rtl'): void {
  const isRightToLeft = direction === 'rtl'
  globalThis.isRTL = isRightToLeft
  locale.current = isRightToLeft ? 'ar' : 'en'
  const root = document.documentElement
  root.dir = direction
  root.classList.toggle('kesto-rtl', isRightToLeft)
  root.classList.toggle('kesto-ltr', !isRightToLeft)
}

/** Empties the page, and adds a new layout element, which dialogs and overlays are placed in. */
export default function freshPage({ width = 1000, height = 700 } = {}): HTMLElement {
  const main = make('main', '', { id: kestoConfig.mainPageId })
  const layout = make('div', '', { id: kestoConfig.layoutId })
  layout.style.cssText = `position: absolute; inset: 0 auto auto 0; width: ${width}px; height: ${height}px`
  main.append(layout)
  document.body.replaceChildren(main)
  return layout
}

/** Creates the map's element, with room for a header of some pixels above it. */
export function makeMapElement(top = 0): HTMLElement {
  const element = make('div', '', { id: kestoConfig.mapId })
  element.style.cssText = `position: absolute; inset: ${top}px 0 0`
  return element
}
