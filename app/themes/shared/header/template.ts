/** Texts on the leading side, and the pool's icons on the trailing side. */
export default `
<header>
  <div class="header-section" data-attach-point="headerNode">
    <button type="button" class="logo-button" disabled data-attach-point="logoButtonNode">
      <span class="menu-mark"></span>
      <img class="logo hide-logo" alt="" data-attach-point="logoNode">
    </button>
    <div class="titles" data-attach-point="titlesNode">
      <h1 class="kesto-title" dir="auto" data-attach-point="titleNode"></h1>
      <p class="kesto-subtitle" dir="auto" data-attach-point="subtitleNode"></p>
    </div>
    <div class="links" data-attach-point="linksNode">
      <nav data-attach-point="dynamicLinksNode"></nav>
      <div class="signin-section" data-attach-point="signInSectionNode">
        <button type="button" class="kesto-link" data-attach-point="signinLinkNode">\${nls.signin}</button>
        <a class="kesto-link" target="_blank" rel="noopener" hidden data-attach-point="userNameLinkNode"></a>
        <button type="button" class="kesto-link" hidden data-attach-point="signoutLinkNode">\${nls.signout}</button>
      </div>
    </div>
  </div>
  <div class="icon-strip" role="toolbar" aria-label="\${label}" data-attach-point="containerNode"></div>
</header>
`
