// Code of the deployment that runs once everything stands on the screen.
