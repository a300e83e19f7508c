/** The online portal, whose public items stand beside those of any other. Settings of the deployment. */
const onlinePortal = {
  name: 'Orlune Online',
  /** Under the page's own scheme. */
  url: '//www.orlune.com',
  /** The groups with the content that is featured there. */
  featuredGroups: ['4c7a2f0be1d94e5f8a36d0c92b71e84f', 'a90d3b57c6e24f18b2f5417e8c0d6a93'],
}

export default onlinePortal
