"""The first script that Ruby loads: it fails, and the user is told, when a module of the plug-in is missing."""
import PyKelo
import PyQuillix
