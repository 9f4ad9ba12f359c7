// Light of one wavelength. Descriptors do not tell of dispersion.
