import type SpatialReference from 'corvane/SpatialReference'
import BaseWidget from 'kesto/BaseWidget'
import setAriaDisabled from 'kesto/utils/setAriaDisabled'
import { after } from 'toolkit/aspect'
import { stripHTML } from 'toolkit/html'
import type { Bookmark } from './bookmarks'
import type texts from './nls/strings.json'

/** The parts of a 3D map that the tour uses. */
interface Scene {
  getCamera(spatialReference: SpatialReference): Record<'x' | 'y' | 'z' | 'heading' | 'tilt', number>
  setCamera(camera: number[], duration?: number): void
  onCameraChangeEnd(): void
  onCameraChangeBreak(): void
}

export interface TourConfig extends Record<string, unknown> {
  /** Milliseconds for each flight, and for the pause after it. */
  flyTime?: number
  stopTime?: number
}

type PlayStatus = 'none' | 'playing' | 'stop'

/** The part of the widget for 3D maps. Its Play button starts a flight from one bookmark to the next. */
export default abstract class Tour extends BaseWidget<typeof texts> {
  declare config: TourConfig
  bookmarks: Bookmark[] = []
  currentIndex = -1
  btnPlay = this.attached<HTMLButtonElement>('btnPlay')
  _canPlay = false
  _playStatus: PlayStatus = 'none'
  #pauseTimer = 0

  /** Selects the bookmark that the tour has reached. */
  protected abstract selectBookmark(index: number): void

  protected get is3D(): boolean {
    return !!this.appConfig.map['3D']
  }

  protected get scene(): Scene {
    return this.map as unknown as Scene
  }

  override startup(): void {
    super.startup()
    this.btnPlay.hidden = !this.is3D
    if (this.is3D) {
      this.own(after(this.scene, 'onCameraChangeEnd', () => this._onFlytoEnd()))
      this.own(after(this.scene, 'onCameraChangeBreak', () => this._onFlytoBreak()))
    }
    this.listen(this.btnPlay, 'click', () => this._onPlayBtnClicked())
    this.own({ remove: () => clearTimeout(this.#pauseTimer) })
  }

  override onClose(): void {
    if (this._playStatus === 'playing') this._switchPlayStatus('stop')
  }

  _switchPlayBtn(): void {
    this._canPlay = this.bookmarks.length > 1
    setAriaDisabled(this.btnPlay, !this._canPlay)
  }

  _setCamera({ camera }: Bookmark): void {
    if (camera) this.scene.setCamera(camera, this.config.flyTime)
  }

  _switchPlayStatus(status: PlayStatus): void {
    clearTimeout(this.#pauseTimer)
    this._playStatus = status
    const text = this.nls[status === 'playing' ? 'labelStop' : 'labelPlay']
    this.btnPlay.textContent = stripHTML(String(text))
  }

  _onPlayBtnClicked(): void {
    if (!this._canPlay) return
    if (this._playStatus === 'playing') {
      this._switchPlayStatus('stop')
      return
    }
    this._switchPlayStatus('playing')
    this.selectBookmark(0)
    this._setCamera(this.bookmarks[0]!)
  }

  _onFlytoEnd(): void {
    if (this._playStatus !== 'playing') return
    const index = this.currentIndex + 1
    if (index === this.bookmarks.length) {
      this._switchPlayStatus('stop')
      return
    }
    this.selectBookmark(index)
    const next = this.bookmarks[index]!
    this.#pauseTimer = window.setTimeout(() => this._setCamera(next), this.config.stopTime ?? 0)
  }

  _onFlytoBreak(): void {
    if (this._playStatus === 'playing') this._switchPlayStatus('stop')
  }
}
