// Code of the deployment that runs before the application starts.
