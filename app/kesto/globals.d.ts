import type texts from './nls/main.json'

/** Global variables that the start scripts set for every part of the application, bundled or not. */
declare global {
  /** The framework's texts, in the locale selected at start. */
  var kestoNls: typeof texts
  var kestoConfig: KestoConfig
  var appInfo: { isRunInPortal: boolean; appPath: string; isRunInMobile: boolean; [key: string]: unknown }
  var isRTL: boolean
  var path: string | false
  var apiUrl: string
  var queryObject: Record<string, string | undefined>
  var allCookies: Record<string, string>
  var pfbVersion: string
  var productVersion: string
  var isKV: boolean | undefined
  var isBuilder: boolean | undefined
  /** Set by the start page's first script, when the browser lacks what the application needs. */
  var isUnsupportedBrowser: boolean | undefined
  var _viewerMap: unknown

  interface KestoConfig {
    loadingId: string
    loadingImageId: string
    loadingGifId: string
    layoutId: string
    mapId: string
    mainPageId: string
    timeout: number
    breakPoints: [number, number]
    /** Other servers that the page may load configurations from. The deployment sets them before the start. */
    configOrigins?: string[]
  }
}
