/** The online portal, whose public items are shown along with those of other portals. It depends on the deployment. */
const onlinePortal = {
  name: 'Orlune Online',
  /** Uses the page's own scheme. */
  url: '//www.orlune.com',
  /** The groups with featured content. */
  featuredGroups: ['4c7a2f0be1d94e5f8a36d0c92b71e84f', 'a90d3b57c6e24f18b2f5417e8c0d6a93'],
}

export default onlinePortal
