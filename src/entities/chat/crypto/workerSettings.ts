// The page passes its settings as the worker's name. This module is imported first, since others read them when they load.
globalThis.settings = JSON.parse(self.name);
