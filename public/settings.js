// Settings of the network that this page belongs to. Uncomment and change what differs from the built-in values.
globalThis.settings = {};
