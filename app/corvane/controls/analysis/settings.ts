/** Settings of the deployment. */
const settings = {
  /** The domain where the online portal hosts its members' layers. */
  hostingDomain: 'orlune.com',
  /** The URLs of the online documentation, for users of the portal and for those who develop and test it. */
  documentation: {
    production: 'https://doc.orlune.com',
    development: 'https://docdev.orlune.com',
    acceptance: 'https://docqa.orlune.com',
  },
}

export default settings
