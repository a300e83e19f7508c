// Add your own support scripts here. They load before the application starts.
