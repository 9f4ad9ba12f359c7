"""Its name alone starts the renderer."""
