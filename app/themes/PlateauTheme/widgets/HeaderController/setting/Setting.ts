import FoldableSetting from 'themes/FoldableTheme/widgets/HeaderController/setting/Setting'
import './css/style.css'

export default class Setting extends FoldableSetting {
  static override baseClass = `${FoldableSetting.baseClass} plateau`
}
