// Add your own code here. It runs once everything is on the screen.
