// The network that this page belongs to. Uncomment and change what differs from the built-in values;
// src/shared/config/settings.ts explains every setting.
globalThis.settings = {
  // matrixHost: "matrix.example.org",
  // matrixMirrors: [],
  // proxies: [{ host: "proxy.example.org", port: 8899, wss: 8099 }],
  // appSite: "https://chat.example.org",
};
