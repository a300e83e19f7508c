/** A head with the icons, and below it an area for the open tool. */
export default `
<div>
  <button type="button" class="boxMenu box-bgcolor" data-attach-point="menuNode"></button>
  <div class="box-controller-inner" data-attach-point="innerNode">
    <div class="boxMain box-bgcolor" data-attach-point="mainNode">
      <button type="button" class="boxToggle" hidden data-attach-point="toggleNode"></button>
      <h1 class="boxTitle" dir="auto" data-attach-point="titleNode"></h1>
      <h2 class="boxTitle" hidden data-attach-point="labelNode"></h2>
    </div>
    <div class="boxPanel" data-attach-point="panelNode"></div>
  </div>
</div>
`
