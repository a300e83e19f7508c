/*
 * Adds the `plateau` class and a stylesheet to the shared group settings page.
 */
import GroupSettingPage from 'themes/shared/header/GroupSettingPage'
import './css/style.css'

export default class Setting extends GroupSettingPage {
  static override baseClass = `${GroupSettingPage.baseClass} plateau`
}
