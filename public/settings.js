// The settings of this page's network. Uncomment and change those that differ from the defaults;
// src/shared/config/settings.ts describes all settings.
globalThis.settings = {
  // matrixHost: "matrix.example.org",
  // matrixMirrors: [],
  // proxies: [{ host: "proxy.example.org", port: 8899, wss: 8099 }],
  // appSite: "https://chat.example.org",
};
