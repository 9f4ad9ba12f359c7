"""The plug-in's Python scripts."""
