// Code of the deployment that runs before the application starts.
//
// "?config=" opens configurations of this server only; others have to be named here:
//     kestoConfig.configOrigins = ['https://maps.example.com']
