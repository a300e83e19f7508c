import { isSameUrl } from 'corvane/urlUtils'
import BaseWidgetSetting, { type EditedConfig } from 'kesto/BaseWidgetSetting'
import GpSource from 'kesto/controls/GpSource'
import Message from 'kesto/controls/Message'
import Popup from 'kesto/controls/Popup'
import createTaskConfig from '../createTaskConfig'
import type GPWidgetConfig from '../GPWidgetConfig'
import utils, { getServiceUrl } from '../utils'
import type texts from './nls/strings.json'
import SettingDetail from './SettingDetail'

/** Lets the author select a task, and configure what its description lists. */
export default class Setting extends BaseWidgetSetting<typeof texts> {
  static override baseClass = 'kesto-widget-setting-gp'

  declare config: GPWidgetConfig
  urlTextBox = this.attached<HTMLInputElement>('urlTextBox')
  detail: SettingDetail | null = null
  #newUrlNode = this.attached('newUrlNode')
  #newTaskNode = this.attached('newTaskNode')
  /** Whether the description of a newly selected task is still loading. */
  #isLoadingTask = false

  override postCreate(): void {
    super.postCreate()
    this.listen(this.attached('btnSetTask'), 'click', () => this._onChooseTaskClicked())
  }

  override startup(): void {
    super.startup()
    this.setConfig(this.config)
  }

  override setConfig(config: GPWidgetConfig): void {
    const { taskUrl, serverInfo } = config
    const container = this.attached('settingDetailNode')
    this.config = config
    this.#newUrlNode.textContent = ''
    this.urlTextBox.value = taskUrl ?? ''
    this.stopLoading(container)
    this.detail?.destroy()
    this.detail = null
    if (!taskUrl) return
    if (serverInfo) this.#open(config)
    else
      void this.load(
        (signal) => utils.getServiceDescription(taskUrl, signal),
        (description) => this.#open({ ...config, serverInfo: description.serverInfo }),
        container,
      )
  }

  /** Returns the stored configuration if the settings can't be shown. */
  override getConfig(): EditedConfig {
    const { nls, config, detail } = this
    if (this.#isLoadingTask || !config.taskUrl) {
      new Message({ text: this.#isLoadingTask ? nls.taskIsRead : nls.serviceURLPlaceholder })
      return false
    }
    return detail ? detail.getConfig() : config
  }

  _onChooseTaskClicked(): void {
    const source = new GpSource({ portalUrl: this.appConfig.portalUrl })
    const popup = new Popup({ title: this.nls.setTaskTitle, width: 830, height: 560, content: source })
    popup.own(source).startup()
    source.on('cancel', () => popup.close())
    source.on('ok', ([item]) => {
      if (item) this._onServiceSelected(item)
      popup.close()
    })
  }

  /** Keeps the configured task until the description of the new one has loaded. */
  _onServiceSelected({ url = '' }: { url?: string }): void {
    const { taskUrl = '' } = this.config
    const isNewTask = !isSameUrl(url, taskUrl)
    this.#newUrlNode.textContent = isNewTask ? url : ''
    if (!isNewTask) {
      this.stopLoading(this.#newTaskNode)
      this.#isLoadingTask = false
      if (url !== taskUrl) this.#changeUrl(url)
      return
    }
    void this.load(
      async (signal) => {
        this.#isLoadingTask = true
        try {
          return createTaskConfig(url, await utils.getServiceDescription(url, signal))
        } finally {
          if (!signal.aborted) this.#isLoadingTask = false
        }
      },
      (config) => this.setConfig(config),
      this.#newTaskNode,
    )
  }

  /** Changes the URL of the same task, for example to https, and keeps all settings. */
  #changeUrl(taskUrl: string): void {
    const { config, detail } = this
    const { serverInfo } = detail?.config ?? config
    const changes = { taskUrl, serverInfo: serverInfo && { ...serverInfo, url: getServiceUrl(taskUrl) } }
    if (!detail) {
      this.setConfig({ ...config, ...changes })
      return
    }
    this.config = { ...config, ...changes }
    Object.assign(detail.config, changes)
    this.urlTextBox.value = taskUrl
  }

  #open(config: GPWidgetConfig): void {
    const { nls, map } = this
    this.detail = this.own(new SettingDetail({ nls, map }))
    this.detail.placeAt(this.attached('settingDetailNode')).startup()
    this.detail.setConfig(structuredClone(config))
  }
}
