/**
 * Buttons that fold the dock, and the tools that are always visible. The icons of all other tools are added after them.
 */
export default `
<div>
  <div class="dart-controller-buttons">
    <button type="button" class="toggle" data-attach-point="toggleNode"></button>
    <button type="button" class="collapse" data-attach-point="collapseNode"></button>
  </div>
  <div class="dart-controller-tools" data-attach-point="toolsNode">
    <h1 class="dart-controller-title" dir="auto" data-attach-point="titleNode"></h1>
    <div class="slot" hidden data-attach-point="searchNode"></div>
    <div class="slot" hidden data-attach-point="navNode"></div>
    <div class="slot" hidden data-attach-point="homeNode"></div>
    <div class="slot" hidden data-attach-point="locateNode"></div>
  </div>
</div>
`
