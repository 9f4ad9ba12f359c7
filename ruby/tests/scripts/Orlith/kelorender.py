class KeloArchiveRenderer:
    kelo_renderer = None
    rt_rendering = False

    @classmethod
    def getInstance(cls):
        return cls
