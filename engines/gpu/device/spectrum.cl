// Empty: light of one wavelength would stand here, but descriptors do not tell of dispersion.
