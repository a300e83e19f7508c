// Add your own code here. It runs before the application starts.
// "?config=" only opens configurations on this server. To allow other servers, list them here:
//     kestoConfig.configOrigins = ['https://maps.example.com']
