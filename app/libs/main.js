// Support scripts of the deployment; loaded before the application starts.
