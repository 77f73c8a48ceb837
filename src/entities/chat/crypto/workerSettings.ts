// The page hands its settings over as the worker's name. They have to be there before any other module reads them.
globalThis.settings = JSON.parse(self.name);
