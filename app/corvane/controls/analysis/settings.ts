/** Settings of the deployment. */
const settings = {
  /** Under this domain the online portal hosts the layers of its members. */
  hostingDomain: 'orlune.com',
  /** Where the online documentation stands, for those who use the portal and for those who work on it. */
  documentation: {
    production: 'https://doc.orlune.com',
    development: 'https://docdev.orlune.com',
    acceptance: 'https://docqa.orlune.com',
  },
}

export default settings
