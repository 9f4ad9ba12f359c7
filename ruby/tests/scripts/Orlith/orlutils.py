"""What the bridge finds of it, the tests put in."""
